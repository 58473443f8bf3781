import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import type { Protocol } from "devtools-protocol";
import { BrowserProcess } from "../../../../desktop/browser/BrowserProcess.ts";
import { DevToolsSession } from "../../../../desktop/browser/DevToolsConnection.ts";
import { findBrowser } from "../../../../desktop/browser/findBrowser.ts";

const A4 = { paperWidth: 8.27, paperHeight: 11.69 };

/**
 * Prints an HTML page to a PDF with a browser, which finds a font for every script and embeds it. The page can set the
 * print options itself, in a global promise named `settings`.
 */
export async function printPage(html: string): Promise<Buffer> {
  const program = findBrowser();
  if (!program) throw new Error("There is neither Chrome nor Edge on this computer");
  const profile = await mkdtemp(join(tmpdir(), "tavo-print-"));
  const file = join(profile, "page.html");
  // `html` may have a doctype too. Browsers ignore a second one.
  await writeFile(file, `\uFEFF<!doctype html>${html}`);
  const browser = await BrowserProcess.launch({ program, profile, headless: true, arguments: [] });
  try {
    const { connection } = browser;
    const { targetId } = await connection.send<Protocol.Target.CreateTargetResponse>("Target.createTarget", {
      url: "about:blank",
    });
    const { sessionId } = await connection.send<Protocol.Target.AttachToTargetResponse>(
      "Target.attachToTarget",
      { targetId, flatten: true },
    );
    const page = new DevToolsSession(connection, sessionId);
    await page.send("Page.enable");
    // The font for text whose own font is not installed on this computer.
    await page.send("Page.setFontFamilies", { fontFamilies: { standard: "Arial" } });
    const loaded = new Promise<void>((resolve) => page.on("Page.loadEventFired", () => resolve()));
    await page.send("Page.navigate", { url: pathToFileURL(file).href });
    await loaded;
    const { result, exceptionDetails } = await page.send<Protocol.Runtime.EvaluateResponse>(
      "Runtime.evaluate",
      {
        expression: "document.fonts.ready.then(() => globalThis.settings)",
        awaitPromise: true,
        returnByValue: true,
      },
    );
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    const { data } = await page.send<Protocol.Page.PrintToPDFResponse>("Page.printToPDF", {
      ...A4,
      printBackground: true,
      preferCSSPageSize: true,
      ...result.value,
    });
    return Buffer.from(data, "base64");
  } finally {
    await browser.close();
    await rm(profile, { recursive: true, force: true, maxRetries: 5 }).catch(() => {});
  }
}
