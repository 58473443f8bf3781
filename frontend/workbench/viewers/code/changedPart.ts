import type { ChangeSpec, Text } from "@codemirror/state";

/**
 * The one change that turns a text into another. Everything around it stays, so the editor keeps its selection and
 * scroll position there.
 */
export function changedPart(from: Text, to: Text): ChangeSpec {
  const [old, next] = [from.toString(), to.toString()];
  const shorter = Math.min(old.length, next.length);
  let start = 0;
  while (start < shorter && old[start] === next[start]) start++;
  let tail = 0;
  while (tail < shorter - start && old[old.length - 1 - tail] === next[next.length - 1 - tail]) tail++;
  return { from: start, to: old.length - tail, insert: to.slice(start, next.length - tail) };
}
