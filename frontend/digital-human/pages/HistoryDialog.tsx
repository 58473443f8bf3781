/*
 * Offers the conversations of the chat store in a dialog with a search field. The query narrows
 * the list, and a click passes the chosen id up to the dialog, which first asks to be closed and
 * then reports the choice. Conversations marked as `aux` are left out. Whether the dialog is open
 * is decided by the caller, who has to react to `onClose`.
 */
import { useMemo, useState } from "react";
import { searchConversations } from "../../chat/titleBar/searchConversations.ts";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { formatCoarseRelativeTime } from "../../messages/user/relativeTime.ts";
import { displayTitle } from "../../shell/conversationEntries.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { marlunTexts } from "../../shell/i18n/texts/marlun.ts";
import { Dialog } from "../../shell/ui/Dialog.tsx";
import { EmptyState } from "../../shell/ui/EmptyState.tsx";
import { SearchField } from "../../shell/ui/SearchField.tsx";

interface HistoryDialogProps {
  open: boolean;
  onClose: () => void;
  onChoose: (conversationId: string) => void;
}

/** Lists all conversations, so that the user can continue one of them on the big screen. */
export function HistoryDialog({ open, onClose, onChoose }: HistoryDialogProps) {
  const { home } = useTexts(marlunTexts);
  return (
    <Dialog open={open} onClose={onClose} title={home.historyTitle} description={home.historyFooter}>
      <HistoryList
        onChoose={(id) => {
          onClose();
          onChoose(id);
        }}
      />
    </Dialog>
  );
}

/** A component of its own, which exists only while the dialog is open. So the search begins empty each time. */
function HistoryList({ onChoose }: Pick<HistoryDialogProps, "onChoose">) {
  const { home } = useTexts(marlunTexts);
  const [query, setQuery] = useState("");
  const index = useChatStore(({ conversationIndex }) => conversationIndex);
  // The entries are collected again only when the store hands out another map, not at each
  // keystroke in the search field.
  const entries = useMemo(() => [...index.values()].filter(({ aux }) => !aux), [index]);
  const results = useMemo(() => searchConversations(entries, query), [entries, query]);
  // This looks at the entries, not at the results: without conversations there is nothing to
  // search, so the field is left out too. If merely the query matches nothing, the field stays, so
  // that the user can change it.
  if (entries.length === 0) return <EmptyState title={home.noHistory} />;
  return (
    <>
      <SearchField label={home.searchPlaceholder} value={query} onChange={setQuery} />
      {results.length === 0 && <EmptyState title={home.noMatch} />}
      <ul className="mt-2 h-90">
        {results.map((entry) => (
          <li key={entry.id}>
            <button
              type="button"
              onClick={() => onChoose(entry.id)}
              className="flex h-9 w-full items-center gap-3 rounded-row px-2.5 text-left text-list hover:bg-hover"
            >
              <span className="min-w-0 flex-1 truncate">{displayTitle(entry)}</span>
              <span className="shrink-0 text-muted text-note tabular-nums">
                {formatCoarseRelativeTime(entry.updatedAt)}
              </span>
            </button>
          </li>
        ))}
      </ul>
    </>
  );
}
