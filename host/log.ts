import { appendFileSync, mkdirSync } from "node:fs";
import { join } from "node:path";
import { localDay } from "../shared/localTime.ts";
import { redactText } from "../shared/Redactor.ts";

/** Of one run: a failure that comes back with every frame of a picture must not fill the disk. */
const MOST_KEPT = 20 * 2 ** 20;

let folder: string | undefined;
let kept = 0;
const MOST_EARLY = 100_000;
/** Said before the folder was known. */
let early = "";

/** Host log lines go to standard error: standard output belongs to whoever talks a protocol over it. */
export function log(area: string, message: string, detail?: unknown): void {
  const rest =
    detail === undefined ? "" : ` ${detail instanceof Error ? (detail.stack ?? detail.message) : detail}`;
  const line = `[${area}] ${message}${rest}\n`;
  process.stderr.write(line);
  keep(`${new Date().toISOString()} [HOST] ${redactText(line)}`);
}

/** An installed program has no terminal: its lines go into the day's file too, where the pages write theirs. */
export function keepLog(dataDirectory: string): void {
  // A terminal that was closed is no failure to log, least of all there.
  process.stderr.on("error", () => {});
  folder = join(dataDirectory, "logs");
  keep("");
}

/** At once, since the next line may be the last. */
function keep(line: string): void {
  const text = early + line;
  early = folder === undefined ? text.slice(-MOST_EARLY) : "";
  if (folder === undefined || text === "" || kept > MOST_KEPT) return;
  kept += text.length;
  try {
    mkdirSync(folder, { recursive: true });
    appendFileSync(join(folder, `${localDay(new Date())}.log`), text);
  } catch {
    // A full disk must not end the program by its complaints.
  }
}
