import type { ConversationIndexEntry } from "../../../shared/conversation.ts";
import { foldText } from "../../../shared/foldText.ts";
import { byPinThenRecency, titleOf } from "../../shell/conversationEntries.ts";

const MAX_RESULTS = 60;

/**
 * Finds conversations by their title. Titles that equal the query come first, then those that begin with it, then those
 * that contain it.
 */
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
