import type { ReactNode } from "react";
import { classNames } from "../classNames.ts";

interface EmptyStateProps {
  icon?: ReactNode;
  title: string;
  hint?: string;
  /** A button or link for what the user can do now, such as adding the first item. */
  action?: ReactNode;
  /** Whether the message is the only content of its page or pane. It is then centred in the whole height. */
  fillsPage?: boolean;
  className?: string;
}

/** A message in place of a list or pane that has nothing to show. */
export function EmptyState({ icon, title, hint, action, fillsPage, className }: EmptyStateProps) {
  return (
    <div
      className={classNames(
        "flex flex-col items-center justify-center gap-1 px-6 py-10 text-center",
        fillsPage && "h-full min-h-80 min-w-0 flex-1 pb-24",
        className,
      )}
    >
      {icon && <span className="mb-2 text-faint">{icon}</span>}
      <p className="text-balance text-list text-secondary">{title}</p>
      {hint && <p className="wrap-anywhere max-w-80 select-text text-balance text-muted text-note">{hint}</p>}
      {action && <div className="mt-3">{action}</div>}
    </div>
  );
}
