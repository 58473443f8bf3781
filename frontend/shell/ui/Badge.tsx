import type { ComponentProps } from "react";
import { classNames } from "../classNames.ts";

const TONES = {
  neutral: "bg-hover text-secondary",
  accent: "bg-accent-soft text-accent",
  clay: "bg-clay-soft text-clay",
  success: "bg-success-soft text-success",
  warning: "bg-warning-soft text-warning",
  danger: "bg-danger-soft text-danger",
};

export type Tone = keyof typeof TONES;

interface BadgeProps extends ComponentProps<"span"> {
  tone?: Tone;
}

/** One or two words, such as a state or a kind, about the item beside it. An icon may come before them. */
export function Badge({ tone = "neutral", className, ...properties }: BadgeProps) {
  return (
    <span
      className={classNames(
        "inline-flex h-5 shrink-0 items-center gap-1 whitespace-nowrap rounded-badge px-1.5 font-normal text-note tabular-nums leading-5",
        TONES[tone],
        className,
      )}
      {...properties}
    />
  );
}
