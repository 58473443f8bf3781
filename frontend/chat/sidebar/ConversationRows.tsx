import { useState } from "react";
import type { ConversationIndexEntry } from "../../../shared/conversation.ts";
import { ReachedEdge } from "../ReachedEdge.tsx";
import { ConversationRow } from "./ConversationRow.tsx";

/**
 * How many rows are drawn at first, and added whenever the user scrolls to the last one. He may have thousands of
 * conversations.
 */
const ROWS_AT_ONCE = 60;

export function ConversationRows({
  entries,
  now,
}: {
  entries: readonly ConversationIndexEntry[];
  now: number;
}) {
  const [count, setCount] = useState(ROWS_AT_ONCE);
  return (
    <ul className="space-y-px">
      {entries.slice(0, count).map((entry) => (
        <ConversationRow key={entry.id} entry={entry} now={now} />
      ))}
      {entries.length > count && (
        <li key={count}>
          <ReachedEdge onReach={() => setCount(count + ROWS_AT_ONCE)} />
        </li>
      )}
    </ul>
  );
}
