import type { ConversationIndexEntry } from "../../shared/conversation.ts";

/** Sorts pinned conversations before the others, and the latest first within each. */
export function byPinThenRecency(a: ConversationIndexEntry, b: ConversationIndexEntry): number {
  return Number(b.pinned ?? false) - Number(a.pinned ?? false) || b.updatedAt - a.updatedAt;
}

/** The title without the markers that attachments leave in it, unless nothing else is there. */
export function displayTitle({ title }: Pick<ConversationIndexEntry, "title">): string {
  return title.replace(/\[Attachment:\s*`[^`]*`\]\s*/g, "").trim() || title;
}
