// A browser that cannot open what its pages have stored, as after a power cut or while another program holds the files,
// goes on with an empty storage, without a word. So the host has a copy of it.
import type { StorageCopy, StorageCopyBridge } from "../shared/bridge.ts";
import { desktop } from "./channel.ts";

/** From the host, as the browser started; empty before the first copy. */
declare const storageCopy: Partial<StorageCopy>;

/** Counts the copies. It is stored with all the rest, so a storage that has lost something is behind its copy. */
const REVISION = "tavo-storage-revision";
/** Large, and not only here: the host has it too, or it is fetched anew. */
const notCopied = new Set([
  REVISION,
  "tavo-chat",
  "tavo-conversation-unsent",
  "tavo-usage-stats",
  "tavo-openrouter-model-catalog-v1",
]);
/** The browser writes up to a second later itself, and a crash before that takes along what has been stored. */
const AFTER_CHANGE_MS = 50;
/** What a start itself stores is no news, and must not slow it. */
const AFTER_START_MS = 3000;

let waiting: ReturnType<typeof setTimeout> | undefined;
let copied = "";

const storedRevision = () => Number(localStorage.getItem(REVISION));
const storedValues = () => Object.entries(localStorage).filter(([name]) => !notCopied.has(name));

function restore({ revision = 0, values = {} }: Partial<StorageCopy>): void {
  if (storedRevision() >= revision) return;
  // A storage without a revision comes from a version that made no copies: then this one is of a start that could not
  // open it, and worth less.
  if (localStorage.length === 0 || localStorage.getItem(REVISION) !== null) {
    for (const [name] of storedValues()) if (!Object.hasOwn(values, name)) localStorage.removeItem(name);
    for (const [name, value] of Object.entries(values)) localStorage.setItem(name, value);
  }
  localStorage.setItem(REVISION, String(revision));
}

async function renew(): Promise<void> {
  clearTimeout(waiting);
  waiting = undefined;
  const values = Object.fromEntries(storedValues());
  const text = JSON.stringify(values);
  if (text === copied) return;
  const revision = storedRevision() + 1;
  // Before the copy has it: a full storage, which refuses it, must not fall behind.
  localStorage.setItem(REVISION, String(revision));
  await desktop.invoke("window:copy-storage", { revision, values } satisfies StorageCopy);
  copied = text;
}

// What fails, as on a full disk, is tried again with the next change.
const tryToRenew = () => renew().catch(() => {});

function renewSoon(): void {
  waiting ??= setTimeout(tryToRenew, AFTER_CHANGE_MS);
}

try {
  restore(storageCopy);
} catch (error) {
  console.error("What the page had stored could not be brought back", error);
}
// The last page may have ended before it had copied all.
waiting = setTimeout(tryToRenew, AFTER_START_MS);

export const storageCopyBridge: StorageCopyBridge = { renew, renewSoon };
