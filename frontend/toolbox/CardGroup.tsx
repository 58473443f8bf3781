/*
 * Draws a titled list of cards with their number beside the title. The children land directly in a
 * `<ul>`, so each should be an `<li>`.
 */
import type { ReactNode } from "react";

interface CardGroupProps {
  title: string;
  count: number;
  /** Replaces the default grid, for instance to have wider cards. */
  className?: string;
  children: ReactNode;
}

export function CardGroup({
  title,
  count,
  className = "grid grid-cols-[repeat(auto-fill,minmax(min(260px,100%),1fr))] gap-3",
  children,
}: CardGroupProps) {
  // The children are not counted here: a `count` of 0 hides the whole section, heading included,
  // whatever they are.
  if (count === 0) return null;
  return (
    <section aria-label={title}>
      <h2 className="mb-2.5 font-medium text-list text-secondary">
        {title}
        <span className="ml-1.5 font-normal text-muted tabular-nums">{count}</span>
      </h2>
      <ul className={className}>{children}</ul>
    </section>
  );
}
