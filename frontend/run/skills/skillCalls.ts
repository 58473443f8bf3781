import { maskCitations } from "../../../shared/citations.ts";
import { takeOut, withoutBlankEdges } from "../../../shared/takeOut.ts";

/** A "/" at the start or after white space. */
const SLASH = /(?<=^|\s)\/(?=\S)/g;

interface SkillCall {
  name: string;
  /** The whole call, as it stands in the text. */
  0: string;
  index: number;
}

/** Which of these names a message calls with "/name", and what else it says, as it was written. */
export function readSkillCalls(text: string, known: readonly string[]): { names: string[]; args: string } {
  const calls = findSkillCalls(text, known);
  return { names: calls.map(({ name }) => name), args: withoutBlankEdges(takeOut(text, calls)) };
}

/** A name may hold slashes and blanks. What the message cites are other people's words, and calls nothing. */
export function findSkillCalls(text: string, known: readonly string[]): SkillCall[] {
  const ownWords = maskCitations(text);
  const longestFirst = known.toSorted((a, b) => b.length - a.length);
  const nameAt = (start: number) =>
    longestFirst.find(
      (name) => ownWords.startsWith(name, start) && !/\S/.test(ownWords.charAt(start + name.length)),
    );
  const calls: SkillCall[] = [];
  let end = 0;
  for (const { index } of ownWords.matchAll(SLASH)) {
    const name = index < end ? undefined : nameAt(index + 1);
    if (!name) continue;
    calls.push({ name, index, 0: `/${name}` });
    end = index + 1 + name.length;
  }
  return calls;
}
