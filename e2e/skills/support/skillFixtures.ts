/*
 * Puts skills on disk for tests, as folders or as zip archives. The text of a SKILL.md comes from
 * skillFile, writeFiles stores it with other files below a folder, and zipped packs a folder
 * filled that way.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";

export type Files = Record<string, string | Uint8Array>;

export function writeFiles(folder: string, files: Files): string {
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), content);
  }
  return folder;
}

export function skillFile(
  name: string,
  body = `How to ${name}`,
  head = `description: About ${name}`,
): string {
  // The body follows one blank line and ends with a newline, which tests trim where a saved file
  // has none.
  return `---\nname: ${name}\n${head}\n---\n\n${body}\n`;
}

/** An archive as the system's `zip` makes it, in a new folder below `parent`. */
export function zipped(parent: string, files: Files, ...options: string[]): Buffer {
  const folder = writeFiles(mkdtempSync(join(parent, "package-")), files);
  execFileSync("zip", ["-q", ...options, "package.zip", ...Object.keys(files)], { cwd: folder });
  return readFileSync(join(folder, "package.zip"));
}
