import { existsSync } from "node:fs";
import { readdir, readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { isMissing, restoreBackup } from "../../../runtime/files/atomicFile.ts";
import type { ChatMessage } from "../../../shared/conversation.ts";
import { isRecord } from "../../../shared/isRecord.ts";
import { jsonIn } from "../../../shared/looseValues.ts";
import { readLines } from "../readLines.ts";
import { ConversationMessageProjection } from "./ConversationMessageProjection.ts";
import { isMessage, isStoredEvent } from "./journalEvents.ts";
import { wholeMessages } from "./wholeMessages.ts";

export const JOURNAL_NAME = "events.jsonl";
/** Message files of earlier versions. Their messages come before those of the journal's first event. */
const EARLIER_FILES = ["messages.jsonl", "message-mutations.jsonl"];

/**
 * Put behind a line that a crash has cut short, so that the next event gets a line of its own. The control character,
 * which JSON never contains, tells later readers that this is no damage: the page was never told that such a line was
 * stored.
 */
const CUT_SHORT = "\u0018\n";

/** What was read from a journal's file. */
export interface JournalContents {
  messages: ConversationMessageProjection;
  /** The ids of all events ever applied, in the order of the events. */
  eventIds: Set<string>;
  /** Number of events applied over the conversation's life. */
  revision: number;
  /** Number of events after the snapshot line. `journalBytes` is the length of their lines. */
  journalEvents: number;
  journalBytes: number;
  /** Length of all lines read, as an estimate of the memory that the conversation takes. */
  estimatedBytes: number;
  unreadableLines: number;
  /** What must be written after the last line before another one can follow, such as a line feed. */
  missingEnding: string;
}

export async function readJournal(folder: string): Promise<JournalContents> {
  const path = join(folder, JOURNAL_NAME);
  await tidyUp(folder, path);
  const contents: JournalContents = {
    messages: new ConversationMessageProjection(),
    eventIds: new Set(),
    revision: 0,
    journalEvents: 0,
    journalBytes: 0,
    estimatedBytes: 0,
    unreadableLines: 0,
    missingEnding: "",
  };
  let isFirst = true;
  for await (const line of readLines(path)) {
    const isEnded = line.at(-1) === 10 || line.at(-1) === 13;
    const value = jsonIn(line.toString());
    contents.missingEnding = isEnded ? "" : value === undefined ? CUT_SHORT : "\n";
    if (value === undefined) {
      if (!isEnded || isBlankOrCutShort(line)) continue;
      contents.unreadableLines++;
      // The first line may be a snapshot with all earlier messages. If it is damaged in one place, recover the messages
      // around that place.
      if (isFirst) for (const message of wholeMessages(line.toString())) contents.messages.upsert(message);
      continue;
    }
    const isSnapshot = isRecord(value) && value.type === "conversation.snapshot";
    if (isSnapshot && !isFirst) throw new InvalidSnapshotError();
    if (isFirst && !isSnapshot) await readEarlierFiles(folder, contents);
    isFirst = false;
    contents.estimatedBytes += line.length;
    if (isSnapshot) applySnapshot(value, contents);
    else {
      contents.journalBytes += line.length;
      applyEvent(value, contents);
    }
  }
  if (isFirst) await readEarlierFiles(folder, contents);
  return contents;
}

/** The bytes of all files from which a conversation's messages are read. They may still contain deleted messages. */
export async function readJournalBytes(folder: string): Promise<Buffer> {
  const paths = [...EARLIER_FILES, JOURNAL_NAME].map((name) => join(folder, name));
  const parts = await Promise.all(paths.filter(existsSync).map((path) => readFile(path)));
  return parts.length === 1 ? (parts[0] as Buffer) : Buffer.concat(parts);
}

/**
 * Cleans up after a crash while the journal was being replaced: the old file may only exist as a backup, or a temporary
 * file may be left over.
 */
async function tidyUp(folder: string, path: string): Promise<void> {
  let names: string[];
  try {
    names = await readdir(folder);
  } catch (error) {
    if (isMissing(error)) return;
    throw error;
  }
  if (!names.includes(JOURNAL_NAME)) await restoreBackup(path);
  const strays = names.filter((name) => name.startsWith(`${JOURNAL_NAME}.`) && name.endsWith(".tmp"));
  await Promise.all(strays.map((name) => rm(join(folder, name), { force: true })));
}

function isBlankOrCutShort(line: Buffer): boolean {
  const text = line.toString();
  return text.trim() === "" || text.endsWith(CUT_SHORT);
}

function applyEvent(event: unknown, contents: JournalContents): void {
  if (!isStoredEvent(event)) {
    contents.unreadableLines++;
    return;
  }
  if (contents.eventIds.has(event.eventId)) return;
  contents.messages.apply(event);
  contents.eventIds.add(event.eventId);
  contents.revision++;
  contents.journalEvents++;
}

function applySnapshot(snapshot: Record<string, unknown>, contents: JournalContents): void {
  const { version, messages, eventIds, revision } = snapshot;
  const isSound =
    version === 1 &&
    Array.isArray(messages) &&
    messages.every(isMessage) &&
    Array.isArray(eventIds) &&
    eventIds.every((id) => typeof id === "string") &&
    Number.isSafeInteger(revision) &&
    (revision as number) >= 0;
  if (!isSound) throw new InvalidSnapshotError();
  for (const message of messages) contents.messages.upsert(message);
  contents.eventIds = new Set(eventIds);
  contents.revision = revision as number;
}

/**
 * Reads the message files of earlier versions. They are needed until the journal has a snapshot, which then holds their
 * messages too.
 */
async function readEarlierFiles(folder: string, contents: JournalContents): Promise<void> {
  for (const name of EARLIER_FILES) {
    for await (const line of readLines(join(folder, name))) {
      const value = jsonIn(line.toString());
      if (value === undefined) continue;
      contents.estimatedBytes += line.length;
      const message = name === EARLIER_FILES[0] && isMessage(value) ? value : mutatedMessage(value);
      if (message !== undefined) contents.messages.upsert(message as ChatMessage);
    }
  }
}

function mutatedMessage(value: unknown): unknown {
  if (!isRecord(value) || value.version !== 1 || value.kind !== "upsert") return undefined;
  return isMessage(value.message) ? value.message : undefined;
}

class InvalidSnapshotError extends Error {
  constructor() {
    super("Invalid conversation snapshot");
  }
}
