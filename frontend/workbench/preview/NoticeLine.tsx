import { TriangleAlert } from "lucide-react";
import type { ReactNode } from "react";
import { classNames } from "../../shell/classNames.ts";

interface NoticeLineProps {
  children: ReactNode;
  /** The tooltip: the same message in more words. */
  title?: string;
  actionLabel?: string;
  onAction?: () => void;
  className?: string;
}

/** One line above a file, with a button for what the user can do about it. */
export function NoticeLine({ children, title, actionLabel, onAction, className }: NoticeLineProps) {
  return (
    <p
      role="status"
      title={title}
      className={classNames(
        "flex min-h-8 shrink-0 items-center gap-2 bg-warning-soft px-3 py-1 text-note text-warning",
        className,
      )}
    >
      <TriangleAlert size={14} className="shrink-0" />
      <span className="min-w-0 flex-1">{children}</span>
      {actionLabel && (
        <button type="button" className="shrink-0 font-medium underline" onClick={onAction}>
          {actionLabel}
        </button>
      )}
    </p>
  );
}
