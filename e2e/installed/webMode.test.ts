import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { chromium } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { findBrowser } from "../../desktop/browser/findBrowser.ts";
import { FLUSH_PAGE } from "../../shared/pages.ts";
import { allRest } from "../support/chatWindow.ts";
import { answeredBy, connectModel } from "../support/connectModel.ts";
import { ModelServer } from "../support/modelServer/ModelServer.ts";
import { standInProgram } from "../support/standInProgram.ts";
import { reload, TestHost, until } from "../support/TestHost.ts";

test.runIf(process.platform === "linux")(
  "in web mode an ordinary browser holds a conversation, and the code lets in once",
  async () => {
    const home = mkdtempSync(join(tmpdir(), "tavo-test-"));
    const opened = standInProgram(join(home, "bin", "xdg-open"));
    const model = await ModelServer.start();
    const env = { ...answeredBy(model), PATH: `${join(home, "bin")}:${process.env.PATH}` };
    const host = await TestHost.start({ window: "web", home, env });
    const browser = await chromium.launch({ executablePath: findBrowser() });
    onTestFinished(async () => {
      await browser.close();
      await Promise.all([host.dispose(), model.stop()]);
    });
    await until(() => opened().length > 0);
    const address = String(opened()[0]?.[0]);
    const { origin, hash } = new URL(address);
    expect(host.output).not.toContain(hash);

    const stranger = await browser.newPage();
    const isRefused = async (url: string) => {
      await stranger.goto("about:blank");
      await stranger.goto(url);
      await stranger.getByText("This tab is not connected to TavoAgent").waitFor();
    };
    await isRefused(`${origin}/#code=guessed`);

    const page = await browser.newPage();
    const headers = (await page.goto(address))?.headers();
    expect(headers?.["content-security-policy"]).toMatch(/script-src 'self'.*frame-ancestors 'none'/);
    await page.locator("[data-guide]").waitFor();
    await page.keyboard.press("Escape");
    expect(page.url()).toBe(`${origin}/`);
    await connectModel(page);
    model.play(["Good morning."]);
    await page.locator(".composer-editor").fill("Hello there");
    await page.locator(".composer-editor").press("Enter");
    await page.getByText("Good morning.").waitFor();
    await allRest(page);
    await page.evaluate(`${FLUSH_PAGE}()`);
    await reload(page);
    await page.getByRole("navigation").getByRole("button", { name: "Hello there" }).click();
    await page.getByText("Good morning.").waitFor();

    await isRefused(address);
    expect((await stranger.request.get(host.apiBase.replace("/api/v1", "/"))).status()).toBe(401);
    expect(await stranger.evaluate(async () => (await fetch("/api/v1/health")).status)).toBe(404);
  },
  180_000,
);
