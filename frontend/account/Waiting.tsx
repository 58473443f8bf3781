/*
 * Draws a centred spinner above its text and optional children, with the status role so that
 * screen readers announce the wait.
 */
import { LoaderCircle } from "lucide-react";
import type { ReactNode } from "react";
import { classNames } from "../shell/classNames.ts";

/** A spinner with a text, shown until a service has answered. */
export function Waiting({
  text,
  className,
  children,
}: {
  text: string;
  className?: string;
  /**
   * Placed below the text, for instance a button to cancel.
   */
  children?: ReactNode;
}) {
  return (
    <div
      role="status"
      className={classNames(
        "flex flex-col items-center justify-center gap-3 text-center text-list text-muted",
        className,
      )}
    >
      <LoaderCircle size={20} className="animate-spin" />
      {text}
      {children}
    </div>
  );
}
