import type { ComponentProps } from "react";
import { classNames } from "../classNames.ts";

export function Input({ className, ...properties }: ComponentProps<"input">) {
  return (
    <input
      data-slot="input"
      className={classNames(
        "h-9 w-full min-w-0 rounded-card border border-border-strong bg-card px-3 text-body placeholder:text-muted focus-visible:outline-offset-0 disabled:pointer-events-none disabled:opacity-(--tavo-disabled-opacity)",
        className,
      )}
      {...properties}
    />
  );
}
