import { appendFileSync, mkdirSync } from "node:fs";
import { join } from "node:path";
import { localDay } from "../shared/localTime.ts";
import { redactText } from "../shared/Redactor.ts";

/** Characters that one run may log: an error that returns with every drawn frame must not fill the disk. */
const MOST_KEPT = 20 * 2 ** 20;

let folder: string | undefined;
let kept = 0;
const MOST_EARLY = 100_000;
/** Lines that were logged before the log's folder was known. */
let early = "";

/** Writes a log line to standard error, since standard output may be carrying a protocol. */
export function log(area: string, message: string, detail?: unknown): void {
  const rest =
    detail === undefined ? "" : ` ${detail instanceof Error ? (detail.stack ?? detail.message) : detail}`;
  const line = `[${area}] ${message}${rest}\n`;
  process.stderr.write(line);
  keep(`${new Date().toISOString()} [HOST] ${redactText(line)}`);
}

/** Also writes log lines into the day's file from now on, like the pages: an installed program has no terminal. */
export function keepLog(dataDirectory: string): void {
  // Writing fails once the terminal is closed. Logging that would only write to it again.
  process.stderr.on("error", () => {});
  folder = join(dataDirectory, "logs");
  keep("");
}

/** Writes synchronously, since this line may be the last before the program ends. */
function keep(line: string): void {
  const text = early + line;
  early = folder === undefined ? text.slice(-MOST_EARLY) : "";
  if (folder === undefined || text === "" || kept > MOST_KEPT) return;
  kept += text.length;
  try {
    mkdirSync(folder, { recursive: true });
    appendFileSync(join(folder, `${localDay(new Date())}.log`), text);
  } catch {
    // If the disk is full, logging fails silently: it must not end the program.
  }
}
