import type { ReactNode } from "react";
import { classNames } from "../classNames.ts";

interface EmptyStateProps {
  icon?: ReactNode;
  title: string;
  hint?: string;
  /** What the user can do about it. */
  action?: ReactNode;
  className?: string;
}

/** Stands where a list or a pane has nothing to show. */
export function EmptyState({ icon, title, hint, action, className }: EmptyStateProps) {
  return (
    <div
      className={classNames(
        "flex flex-col items-center justify-center gap-1 px-6 py-10 text-center",
        className,
      )}
    >
      {icon && <span className="mb-2 text-faint">{icon}</span>}
      <p className="text-list text-secondary">{title}</p>
      {hint && <p className="max-w-80 text-balance text-muted text-note">{hint}</p>}
      {action && <div className="mt-3">{action}</div>}
    </div>
  );
}
