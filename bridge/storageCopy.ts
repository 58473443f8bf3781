// A browser that can't open the storage of its pages, as after a power cut or while another program holds the files,
// silently starts with an empty one. So the host keeps a copy of `localStorage`.
import type { StorageCopy, StorageCopyBridge } from "../shared/bridge.ts";
import { desktop } from "./channel.ts";

/** The host's copy of `localStorage`, as it was when the browser started. Empty if there has never been one. */
declare const storageCopy: Partial<StorageCopy>;

/**
 * The key under which `localStorage` keeps the number of its last copy. If it is lower than that of the host's copy,
 * the storage has lost something.
 */
const REVISION = "tavo-storage-revision";
/**
 * Keys that the host's copy of `localStorage` leaves out. Most have large values, which the host knows anyway or which
 * are fetched again.
 */
const notCopied = new Set([
  REVISION,
  "tavo-chat",
  "tavo-conversation-unsent",
  "tavo-usage-stats",
  "tavo-openrouter-model-catalog-v1",
]);
/** The browser itself writes up to a second later, and a crash in between would lose what was stored. */
const AFTER_CHANGE_MS = 50;
/** What the page stores while it starts is nothing new, and copying it then would slow the start. */
const AFTER_START_MS = 3000;

let waiting: ReturnType<typeof setTimeout> | undefined;
let copied = "";

const storedRevision = () => Number(localStorage.getItem(REVISION));
const storedValues = () => Object.entries(localStorage).filter(([name]) => !notCopied.has(name));

function restore({ revision = 0, values = {} }: Partial<StorageCopy>): void {
  const stored = localStorage.getItem(REVISION);
  if (stored !== null && Number(stored) >= revision) return;
  // A storage with values but no revision comes from a program version that made no copies. The host's copy was then
  // made by a start that could not open this storage, so the storage is better.
  if (localStorage.length === 0 || stored !== null) {
    for (const [name] of storedValues()) if (!Object.hasOwn(values, name)) localStorage.removeItem(name);
    for (const [name, value] of Object.entries(values)) localStorage.setItem(name, value);
  }
  // Also stored at the very first start, before anything else: the browser may lose the last values of that start, and
  // the others then must not look like those of such a version.
  localStorage.setItem(REVISION, String(revision));
}

/**
 * Makes a copy even if nothing seems to have changed. The browser may have written a value that was there for a moment,
 * and lose the next one.
 */
async function renew(): Promise<void> {
  clearTimeout(waiting);
  waiting = undefined;
  const values = storedValues();
  const revision = storedRevision() + 1;
  // Stored before the host gets the copy: if the storage is full, this throws, and the host's copy never has a higher
  // revision than the storage.
  localStorage.setItem(REVISION, String(revision));
  const copy: StorageCopy = { revision, values: Object.fromEntries(values) };
  await desktop.invoke("window:copy-storage", copy);
  copied = JSON.stringify(values);
}

function renewIfChanged(): void {
  waiting = undefined;
  // A copy that fails, for example because the disk is full, is made at the next change.
  if (JSON.stringify(storedValues()) !== copied) renew().catch(() => {});
}

function renewSoon(): void {
  waiting ??= setTimeout(renewIfChanged, AFTER_CHANGE_MS);
}

try {
  restore(storageCopy);
} catch (error) {
  console.error("What the page had stored could not be brought back", error);
}
// When the page last ended, the newest values in `localStorage` may not have reached the host's copy yet.
waiting = setTimeout(renewIfChanged, AFTER_START_MS);

export const storageCopyBridge: StorageCopyBridge = { renew, renewSoon };
