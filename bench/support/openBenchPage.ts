/*
 * Bundles a script into a temporary folder with the program's own Vite configuration and shows it
 * in a browser. Fixed output names let a constant HTML page refer to the bundle. No server runs:
 * Playwright intercepts the requests to a made-up host and answers them from the folder. Whoever
 * calls only the build owns the folder, while a page that was opened removes it on closing.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { extname, join } from "node:path";
import { chromium, type Page } from "playwright-core";
import { build } from "vite";
import { findBrowser } from "../../desktop/browser/findBrowser.ts";

/**
 * Browsers refuse a module script without a JavaScript type.
 */
const TYPES: Record<string, string> = { ".js": "text/javascript", ".css": "text/css", ".html": "text/html" };

interface BenchPage {
  page: Page;
  close(): Promise<void>;
}

/** Builds a page from a script in this folder, like the program's pages. Returns the folder of the built page. */
export async function buildBenchPage(script: string): Promise<string> {
  const folder = mkdtempSync(join(tmpdir(), "tavo-bench-"));
  await build({
    configFile: join(import.meta.dirname, "..", "..", "vite.config.ts"),
    logLevel: "error",
    build: {
      outDir: folder,
      rolldownOptions: {
        input: join(import.meta.dirname, script),
        output: { entryFileNames: "page.js", assetFileNames: "page[extname]" },
      },
    },
  });
  writeFileSync(
    join(folder, "index.html"),
    '<!doctype html><link rel="stylesheet" href="page.css"><div id="root"></div><script type="module" src="page.js"></script>',
  );
  return folder;
}

/** Builds a page from a script in this folder and opens it in a browser, without a host. */
export async function openBenchPage(script: string): Promise<BenchPage> {
  const folder = await buildBenchPage(script);
  const browser = await chromium.launch({ executablePath: findBrowser() });
  const page = await browser.newPage({ viewport: { width: 1280, height: 800 } });
  // Must be in place before `goto`, since nothing listens at this address.
  await page.route("http://bench.localhost/**", (route) => {
    const { pathname } = new URL(route.request().url());
    const file = join(folder, pathname === "/" ? "index.html" : pathname);
    if (!existsSync(file)) return route.fulfill({ status: 404 });
    return route.fulfill({ body: readFileSync(file), contentType: TYPES[extname(file)] });
  });
  await page.goto("http://bench.localhost/");
  return {
    page,
    // The browser goes first, because its requests are answered from the folder.
    async close() {
      await browser.close();
      rmSync(folder, { recursive: true });
    },
  };
}
