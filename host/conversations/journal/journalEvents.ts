import type { ConversationJournalEvent } from "../../../shared/conversation.ts";
import { isRecord } from "../../../shared/isRecord.ts";

/** An event as the journal holds it. */
export type StoredJournalEvent = ConversationJournalEvent & {
  version: 1;
  /** When the host accepted it, in milliseconds since the epoch. */
  committedAt: number;
};

/** Why a value cannot be stored as an event; nothing for a sound one. */
export function eventFault(value: unknown): string | undefined {
  if (!isRecord(value) || !isFilledText(value.eventId)) return "eventId is required";
  const isSound =
    (value.type === "message.upsert" && isMessage(value.message)) ||
    (value.type === "message.delete" && isFilledText(value.messageId)) ||
    (value.type === "messages.truncate" && isFilledText(value.fromId));
  return isSound ? undefined : "Invalid conversation journal event";
}

export function isStoredEvent(value: unknown): value is StoredJournalEvent {
  return isRecord(value) && value.version === 1 && eventFault(value) === undefined;
}

/** All that the host knows of a message is its identity. */
export function isMessage(value: unknown): boolean {
  return isRecord(value) && typeof value.id === "string";
}

function isFilledText(value: unknown): boolean {
  return typeof value === "string" && value !== "";
}

/** Tells the page which of its events can never be stored. */
export class RefusedEventError extends Error {
  override readonly name = "RefusedEventError";
  readonly eventIndex: number;

  constructor(fault: string, eventIndex: number) {
    super(fault);
    this.eventIndex = eventIndex;
  }
}
