import { useI18n } from "../../shell/i18n/language.ts";

/** How many notices there were about a conversation since the user last opened it. */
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
