// Builds the pages, unless the last build is newer than every source.
import { existsSync, readdirSync, statSync } from "node:fs";
import { join } from "node:path";
import { root, runTool, say } from "./setup.mjs";

export const pagesFolder = join(root, "dist", "pages");
const sources = ["frontend", "bridge", "shared", "runtime/models", "vite.config.ts", "package-lock.json"];

function newest(path) {
  const info = statSync(path);
  if (!info.isDirectory()) return info.mtimeMs;
  return readdirSync(path).reduce((latest, name) => Math.max(latest, newest(join(path, name))), info.mtimeMs);
}

export function ensurePages(runOptions = {}) {
  const entry = join(pagesFolder, "index.html");
  const built = existsSync(entry) ? statSync(entry).mtimeMs : 0;
  if (built > Math.max(...sources.map((source) => newest(join(root, source))))) return;
  say("Building the pages …");
  const args = ["build", "--logLevel=warn", `--outDir=${pagesFolder}`];
  if (runTool("vite/bin/vite.js", args, runOptions) !== 0) process.exit(1);
}
