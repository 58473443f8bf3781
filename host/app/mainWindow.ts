import { readFileSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { findBrowser, findBrowsers } from "../../desktop/browser/findBrowser.ts";
import { AppWindow } from "../../desktop/window/AppWindow.ts";
import { FileGpuCrashMarkerStore } from "../../desktop/window/FileGpuCrashMarkerStore.ts";
import { PageFiles } from "../../desktop/window/PageFiles.ts";
import type { StorageCopy, WindowMaterial } from "../../shared/bridge.ts";
import { FLUSH_PAGE, PAGE_ORIGIN } from "../../shared/pages.ts";
import type { ServiceTable } from "../../shared/services.ts";
import { log } from "../log.ts";
import { mainT } from "../system/mainT.ts";
import type { StorageCopyFile } from "../window/StorageCopyFile.ts";
import type { StartOptions } from "./startOptions.ts";

/**
 * The file that names the browser used in place of the first one, which may for example be blocked by a company's
 * policy.
 */
const LAST_BROWSER = "window-browser";

/** How long quitting waits for the page to save. Only a page that hangs takes this long. */
const FLUSH_LIMIT_MS = 10_000;

const loopback = "http://127.0.0.1:* http://*.localhost:*";
/**
 * What frames in the main page may show: widgets and previews, which the host serves, the program's own frames, and the
 * payment page. A script in a frame can lead the frame to any of these addresses, so no other port of this computer is
 * among them.
 */
const frameSources = (apiPort: number, { payment }: ServiceTable) => [
  `http://127.0.0.1:${apiPort}`,
  `http://*.localhost:${apiPort}`,
  "https://*.tavoagent.localhost",
  URL.parse(payment ?? "")?.origin ?? "",
];

/** The main page's content security policy. It allows scripts from the page's own origin alone. */
export const pagePolicy = (apiPort: number, services: ServiceTable) =>
  [
    "default-src 'self'",
    `connect-src 'self' https: wss: ${loopback}`,
    `img-src 'self' data: blob: https: ${loopback}`,
    `media-src 'self' data: blob: https: ${loopback}`,
    "style-src 'self' 'unsafe-inline'",
    "font-src 'self' data:",
    "worker-src 'self' blob:",
    `frame-src ${frameSources(apiPort, services).join(" ")}`,
    "object-src 'none'",
    "base-uri 'none'",
    "form-action 'none'",
  ].join("; ");

/** Wraps the bridge in a function: the page sees the objects that it makes, but none of its variables. */
function bridgeScript(pages: string, material: WindowMaterial, storageCopy: Partial<StorageCopy>): string {
  const script = readFileSync(join(pages, "bridge.js"), "utf8");
  const given = `const windowMaterial = ${JSON.stringify(material)}, storageCopy = ${JSON.stringify(storageCopy)};`;
  return `(() => { ${given}\n${script}\n})();`;
}

export interface MainWindowSettings {
  options: StartOptions;
  dataDirectory: string;
  material: WindowMaterial;
  services: ServiceTable;
  apiPort: number;
}

export function createMainWindow({
  options,
  dataDirectory,
  material,
  services,
  apiPort,
}: MainWindowSettings): AppWindow {
  const [first, ...others] = installedBrowsers(dataDirectory);
  if (!first) throw new Error(mainT().noBrowser);
  let copyFile: Promise<StorageCopyFile> | undefined;
  const openCopyFile = () => {
    // Imported only now, since loading this code earlier would delay the browser's start.
    copyFile ??= import("../window/StorageCopyFile.ts").then(
      ({ StorageCopyFile }) => new StorageCopyFile(dataDirectory),
    );
    return copyFile;
  };
  const window = new AppWindow({
    browser: {
      ...first,
      others,
      headless: options.window === "headless",
      debugPort: options.windowDebugPort,
      softwareRendering: applyGpuCrashFallback(dataDirectory),
    },
    name: "TavoAgent",
    origin: PAGE_ORIGIN,
    pages: new PageFiles(options.pages, pagePolicy(apiPort, services)),
    script: async () => bridgeScript(options.pages, material, await (await openCopyFile()).read()),
    width: 1280,
    height: 800,
    minWidth: 800,
    minHeight: 560,
  });
  window.pageChanged.on(() => {
    if (window.program === findBrowser()) return;
    writeFileSync(join(dataDirectory, LAST_BROWSER), window.program);
    // Use this browser for web pages and printing too. They also need one that the program can control, and a company's
    // policy may forbid that for the first browser found.
    process.env.TAVOAGENT_BROWSER = window.program;
  });
  window.handle("window:copy-storage", async (copy: StorageCopy) => (await openCopyFile()).replace(copy));
  return window;
}

/** Each browser gets its own profile. If another browser had to replace the first one last time, it now comes first. */
function installedBrowsers(dataDirectory: string): { program: string; profile: string }[] {
  let last: string | undefined;
  try {
    last = readFileSync(join(dataDirectory, LAST_BROWSER), "utf8");
  } catch {
    // The file that names the last browser is missing as long as the first one found has always worked.
  }
  const browsers = findBrowsers().map((program, index) => ({
    program,
    profile: join(dataDirectory, index === 0 ? "window" : `window-${basename(program)}`),
  }));
  return browsers.sort((a, b) => Number(b.program === last) - Number(a.program === last));
}

/** Whether to draw without the graphics card: for exactly one start after the browser's graphics process crashed. */
function applyGpuCrashFallback(dataDirectory: string): boolean {
  if (process.platform === "darwin" || !new FileGpuCrashMarkerStore(dataDirectory).consume()) return false;
  log("TavoAgent", "Previous GPU crash detected; using software rendering for this session");
  return true;
}

/** Gives the page a short time to send what it has not saved yet. */
export async function flushPage(window: AppWindow): Promise<void> {
  await Promise.race([
    window.evaluate(`globalThis.${FLUSH_PAGE}?.(true)`).catch(() => {}),
    delay(FLUSH_LIMIT_MS, undefined, { ref: false }),
  ]);
}
