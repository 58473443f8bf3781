import { replaceFile } from "../../../runtime/files/atomicFile.ts";
import { readTextIfThere } from "../common/files.ts";

export const LOG_HEADER = "# Wiki Log";
const MOST_ENTRIES = 200;
/**
 * The heading of an entry about a change. Entries on what came of a source have their date in brackets, and are never
 * dropped.
 */
const OWN_ENTRY = /^## \d{4}-\d\d-\d\dT/;

// Callers of these functions hold the bookkeeping lock.

/** Puts the messages, given oldest first, at the top of the log. */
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

/** Only entries about changes count towards the limit, and only they are dropped. */
function writeLog(path: string, hasHeader: boolean, entries: string[], limit: number): Promise<void> {
  let own = 0;
  const kept = entries.filter((entry) => !OWN_ENTRY.test(entry) || ++own <= limit);
  return replaceFile(path, `${[...(hasHeader ? [LOG_HEADER] : []), ...kept].join("\n\n")}\n`);
}
