import type { ConversationIndexEntry } from "../../shared/conversation.ts";
import { getLocale } from "./i18n/language.ts";

/** Sorts pinned conversations before the others, and the latest first within each. */
export function byPinThenRecency(a: ConversationIndexEntry, b: ConversationIndexEntry): number {
  return Number(b.pinned ?? false) - Number(a.pinned ?? false) || b.updatedAt - a.updatedAt;
}

/** The conversation's title without the "[Attachment: …]" markers, unless it consists of nothing else. */
export function titleOf({ title }: Pick<ConversationIndexEntry, "title">): string {
  return title.replace(/\[Attachment:\s*`[^`]*`\]\s*/g, "").trim() || title;
}

/** The title as the user sees it. Scheduled tasks mark theirs with a Chinese word, which is left out in English. */
export function displayTitle(entry: Pick<ConversationIndexEntry, "title">): string {
  const title = titleOf(entry);
  return getLocale() === "zh-CN" ? title : title.replace(/^\[定时\] /, "");
}
