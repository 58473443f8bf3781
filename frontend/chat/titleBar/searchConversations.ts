import type { ConversationIndexEntry } from "../../../shared/conversation.ts";
import { foldText } from "../../../shared/foldText.ts";
import { byPinThenRecency, titleOf } from "../../shell/conversationEntries.ts";

const MAX_RESULTS = 60;

/** Sorted by title: equal to the query, beginning with it, containing it. */
export function searchConversations(
  entries: readonly ConversationIndexEntry[],
  query: string,
): ConversationIndexEntry[] {
  const keyword = foldText(query.trim());
  const matches = Map.groupBy(entries, (entry) => {
    const title = foldText(titleOf(entry));
    if (keyword && title === keyword) return "exact";
    if (title.startsWith(keyword)) return "prefix";
    return title.includes(keyword) ? "substring" : "none";
  });
  return (["exact", "prefix", "substring"] as const)
    .flatMap((match) => matches.get(match)?.toSorted(byPinThenRecency) ?? [])
    .slice(0, MAX_RESULTS);
}
