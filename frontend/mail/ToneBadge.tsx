import type { LucideIcon } from "lucide-react";
import { classNames } from "../shell/classNames.ts";

const tones = {
  primary: "bg-accent-soft text-accent",
  success: "bg-success-soft text-success",
  warning: "bg-warning-soft text-warning",
  danger: "bg-danger-soft text-danger",
  muted: "bg-hover text-secondary",
};

export interface ToneBadgeProps {
  tone: keyof typeof tones;
  text: string;
  icon?: LucideIcon;
  title?: string;
}

export function ToneBadge({ tone, text, icon: Icon, title }: ToneBadgeProps) {
  return (
    <span
      title={title}
      className={classNames(
        "inline-flex h-5 shrink-0 items-center gap-1 rounded-badge px-1.5 text-note",
        tones[tone],
      )}
    >
      {Icon && <Icon size={12} />}
      {text}
    </span>
  );
}
