import type { ConversationIndexEntry } from "../../../shared/conversation.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { useNoticeBadgeStore } from "../../shell/notices/noticeBadgeStore.ts";

/** Of conversations that are folded away, at the right of what hides them. */
export function FoldedNotices({ entries }: { entries: readonly ConversationIndexEntry[] }) {
  const count = useNoticeBadgeStore(({ counts }) =>
    entries.reduce((sum, { id }) => sum + (counts[id] ?? 0), 0),
  );
  if (count === 0) return null;
  return (
    <span className="ml-auto flex shrink-0 text-note tabular-nums group-focus-within:hidden group-hover:hidden">
      <NoticeCount count={count} />
    </span>
  );
}

/** How much has happened in a conversation while the user looked elsewhere. */
export function NoticeCount({ count }: { count: number }) {
  const { t, format } = useI18n();
  return (
    <span
      role="img"
      aria-label={format(t.sidebar.unreadNotices, { count })}
      className="min-w-4.5 rounded-full bg-accent px-1.25 text-center font-medium text-on-accent leading-4.5"
    >
      {count > 99 ? "99+" : count}
    </span>
  );
}
