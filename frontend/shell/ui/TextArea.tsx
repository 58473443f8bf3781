/*
 * Draws a textarea with the look of the app's fields; `className` is combined with the default
 * classes, and the other properties go straight to the element.
 */
import type { ComponentProps } from "react";
import { classNames } from "../classNames.ts";

/** An `Input` of several lines. */
export function TextArea({ className, ...properties }: ComponentProps<"textarea">) {
  return (
    <textarea
      className={classNames(
        "overlay-scroll block w-full min-w-0 resize-none rounded-card border border-border-strong bg-card px-3 py-2 text-body placeholder:text-muted focus-visible:outline-offset-0",
        className,
      )}
      {...properties}
    />
  );
}
