/*
 * Draws a bordered notice in the colours of its tone, with an optional icon before the text. The
 * keys of `tones` also define the type of the `tone` prop, so a further tone needs only an entry
 * there.
 */
import type { ReactNode } from "react";
import { classNames } from "../../shell/classNames.ts";

const tones = {
  info: "border-accent/25 bg-accent-soft text-accent",
  success: "border-success/25 bg-success-soft text-success",
  warning: "border-warning/25 bg-warning-soft text-warning",
  danger: "border-danger/25 bg-danger-soft text-danger",
};

interface InlineNoticeProps {
  tone?: keyof typeof tones;
  icon?: ReactNode;
  children: ReactNode;
}

export function InlineNotice({ tone = "info", icon, children }: InlineNoticeProps) {
  return (
    <div
      role="status"
      className={classNames("flex items-start gap-2 rounded-row border px-3 py-2 text-list", tones[tone])}
    >
      {icon && <span className="mt-0.5 shrink-0">{icon}</span>}
      <div className="min-w-0 flex-1 break-words">{children}</div>
    </div>
  );
}
