import { type ClassValue, clsx } from "clsx";
import { extendTailwindMerge } from "tailwind-merge";

// Our type sizes are no sizes of Tailwind's own; without this they would count as text colours.
const merge = extendTailwindMerge({
  extend: { theme: { text: ["note", "list", "body", "h3", "h2", "h1", "welcome"] } },
});

/** Joins class lists; of two that set the same thing, the later one wins. */
export function classNames(...classes: ClassValue[]): string {
  return merge(clsx(classes));
}
