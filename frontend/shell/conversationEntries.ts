import type { ConversationIndexEntry } from "../../shared/conversation.ts";
import { getLocale } from "./i18n/language.ts";

/** Sorts pinned conversations before the others, and the latest first within each. */
export function byPinThenRecency(a: ConversationIndexEntry, b: ConversationIndexEntry): number {
  return Number(b.pinned ?? false) - Number(a.pinned ?? false) || b.updatedAt - a.updatedAt;
}

/** The title without the markers that attachments leave in it, unless nothing else is there. */
export function titleOf({ title }: Pick<ConversationIndexEntry, "title">): string {
  return title.replace(/\[Attachment:\s*`[^`]*`\]\s*/g, "").trim() || title;
}

/** The same for the reader's eyes: the mark of a scheduled task is Chinese. */
export function displayTitle(entry: Pick<ConversationIndexEntry, "title">): string {
  const title = titleOf(entry);
  return getLocale() === "zh-CN" ? title : title.replace(/^\[定时\] /, "");
}
