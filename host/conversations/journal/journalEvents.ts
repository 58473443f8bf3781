import type { ConversationJournalEvent } from "../../../shared/conversation.ts";
import { isRecord } from "../../../shared/isRecord.ts";

/** An event as it is written into the journal's file. */
export type StoredJournalEvent = ConversationJournalEvent & {
  version: 1;
  /** When the host accepted the event, in milliseconds since the epoch. */
  committedAt: number;
};

/** Why a value is no valid event; undefined for a valid one. */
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

/** The host checks only a message's id: everything else in a message is the page's business. */
export function isMessage(value: unknown): boolean {
  return isRecord(value) && typeof value.id === "string";
}

function isFilledText(value: unknown): boolean {
  return typeof value === "string" && value !== "";
}

/** One event of a commit is invalid. `eventIndex` tells the page which one, so that it does not send it again. */
export class RefusedEventError extends Error {
  override readonly name = "RefusedEventError";
  readonly eventIndex: number;

  constructor(fault: string, eventIndex: number) {
    super(fault);
    this.eventIndex = eventIndex;
  }
}
