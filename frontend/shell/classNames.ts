import { type ClassValue, clsx } from "clsx";
import { extendTailwindMerge } from "tailwind-merge";

// `text-note` and the others are our own font sizes. Without this, tailwind-merge would take them for text colours, and
// drop them when a colour follows.
const merge = extendTailwindMerge({
  extend: { theme: { text: ["note", "list", "body", "h3", "h2", "h1", "welcome"] } },
});

/** Joins class lists; of two that set the same thing, the later one wins. */
export function classNames(...classes: ClassValue[]): string {
  return merge(clsx(classes));
}
