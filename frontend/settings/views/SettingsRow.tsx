import type { ReactNode } from "react";

interface SettingsRowProps {
  label: string;
  /** A second line that explains the label. */
  hint?: string;
  /** The control at the right. */
  children: ReactNode;
}

/** One setting: its label at the left, its control at the right. */
export function SettingsRow({ label, hint, children }: SettingsRowProps) {
  return (
    <div className="flex items-center gap-6 border-border border-b px-4 py-3 last:border-b-0">
      <div className="min-w-0 flex-1">
        <p className="text-body leading-6">{label}</p>
        {hint && <p className="text-muted text-note">{hint}</p>}
      </div>
      <div className="flex shrink-0 items-center gap-2">{children}</div>
    </div>
  );
}
