import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { build, type Plugin } from "vite";

/** Builds the pages once for all tests, unless `TAVO_TEST_PAGES` names a folder that has them already. */
export default async function buildPages(): Promise<() => void> {
  if (process.env.TAVO_TEST_PAGES) return () => {};
  const folder = await buildPagesOnce([]);
  process.env.TAVO_TEST_PAGES = folder;
  return () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
}

/** Builds the pages as users get them, into a folder of this run: runs side by side don't disturb each other. */
export async function buildPagesOnce(plugins: Plugin[]): Promise<string> {
  const folder = mkdtempSync(join(tmpdir(), "tavo-pages-"));
  const { NODE_ENV } = process.env;
  // The test runner's own value would give the slower pages for developers.
  process.env.NODE_ENV = "production";
  try {
    await build({
      configFile: "vite.config.ts",
      logLevel: "warn",
      build: { outDir: folder, emptyOutDir: true },
      plugins,
    });
  } finally {
    process.env.NODE_ENV = NODE_ENV;
  }
  return folder;
}
