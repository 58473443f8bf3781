import { maskCitations } from "../../../shared/citations.ts";
import { takeOut, withoutBlankEdges } from "../../../shared/takeOut.ts";

/** A "/" at the start or after white space. */
const SLASH = /(?<=^|\s)\/(?=\S)/g;

/**
 * Which of these names a message calls with "/name", and what else it says, as it was written. A name may hold slashes
 * and blanks. What the message cites are other people's words, and calls nothing.
 */
export function readSkillCalls(text: string, known: readonly string[]): { names: string[]; args: string } {
  const ownWords = maskCitations(text);
  const longestFirst = known.toSorted((a, b) => b.length - a.length);
  const nameAt = (start: number) =>
    longestFirst.find(
      (name) => ownWords.startsWith(name, start) && !/\S/.test(ownWords.charAt(start + name.length)),
    );
  const calls: { name: string; index: number; 0: string }[] = [];
  let end = 0;
  for (const { index } of ownWords.matchAll(SLASH)) {
    const name = index < end ? undefined : nameAt(index + 1);
    if (!name) continue;
    calls.push({ name, index, 0: `/${name}` });
    end = index + 1 + name.length;
  }
  return { names: calls.map(({ name }) => name), args: withoutBlankEdges(takeOut(text, calls)) };
}
