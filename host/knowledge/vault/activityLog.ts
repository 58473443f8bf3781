import { replaceFile } from "../../../runtime/files/atomicFile.ts";
import { readTextIfThere } from "../common/files.ts";

export const LOG_HEADER = "# Wiki Log";
const MOST_ENTRIES = 200;
/**
 * Recognises an entry that records a change. Only such entries are dropped when the log grows too long. Entries that
 * say what came of a source have their date in brackets, and stay.
 */
const OWN_ENTRY = /^## \d{4}-\d\d-\d\dT/;

// Callers of the functions below must hold `BOOKKEEPING_LOCK`.

/** Adds messages, which are given oldest first, at the top of the log. */
export async function prependLog(path: string, messages: readonly string[]): Promise<void> {
  const now = new Date().toISOString();
  await prependEntries(path, messages.map((message) => `## ${now}\n\n- ${message}`).reverse());
}

export async function prependEntries(path: string, added: readonly string[]): Promise<void> {
  const text = (await readTextIfThere(path)) ?? LOG_HEADER;
  await writeLog(path, text.startsWith(LOG_HEADER), [...added, ...entriesOf(text)], MOST_ENTRIES);
}

export async function compactLog(path: string, limit = MOST_ENTRIES): Promise<void> {
  await writeLog(path, true, entriesOf((await readTextIfThere(path)) ?? ""), Math.max(1, limit));
}

function entriesOf(text: string): string[] {
  return text
    .split(/^(?=## )/m)
    .filter((entry) => entry.startsWith("## "))
    .map((entry) => entry.trimEnd());
}

/** Writes the log with at most `limit` entries about changes. All other entries stay, and don't count. */
function writeLog(path: string, hasHeader: boolean, entries: string[], limit: number): Promise<void> {
  let own = 0;
  const kept = entries.filter((entry) => !OWN_ENTRY.test(entry) || ++own <= limit);
  return replaceFile(path, `${[...(hasHeader ? [LOG_HEADER] : []), ...kept].join("\n\n")}\n`);
}
