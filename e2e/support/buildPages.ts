import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { build } from "vite";

/** Builds the pages once for all tests, into a folder of this run: runs side by side don't disturb each other. */
export default async function buildPages(): Promise<() => void> {
  const folder = mkdtempSync(join(tmpdir(), "tavo-pages-"));
  await build({
    configFile: "vite.config.ts",
    logLevel: "warn",
    build: { outDir: folder, emptyOutDir: true },
  });
  process.env.TAVO_TEST_PAGES = folder;
  return () => rmSync(folder, { recursive: true, force: true });
}
