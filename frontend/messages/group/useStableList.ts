import { useRef } from "react";

/** Returns the previous list as long as it holds the same items, so that memoised views see no change. */
export function useStableList<Item>(list: readonly Item[]): readonly Item[] {
  const latest = useRef(list);
  if (!holdsSameItems(latest.current, list)) latest.current = list;
  return latest.current;
}

export function holdsSameItems(a: readonly unknown[], b: readonly unknown[]): boolean {
  return a === b || (a.length === b.length && a.every((item, place) => item === b[place]));
}
