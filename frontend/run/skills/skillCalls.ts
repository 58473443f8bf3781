import { maskCitations } from "../../../shared/citations.ts";
import { takeOut, withoutBlankEdges } from "../../../shared/takeOut.ts";

/** A "/" at the start or after white space. */
const SLASH = /(?<=^|\s)\/(?=\S)/g;

interface SkillCall {
  name: string;
  /** The call as it stands in the text, such as "/name", under the key that a `RegExpMatchArray` has for it. */
  0: string;
  index: number;
}

/** `names` are the known skills that the text calls with "/name", `args` is the rest of the text. */
export function readSkillCalls(text: string, known: readonly string[]): { names: string[]; args: string } {
  const calls = findSkillCalls(text, known);
  return { names: calls.map(({ name }) => name), args: withoutBlankEdges(takeOut(text, calls)) };
}

/**
 * Finds each "/name" in the text; a name may contain slashes and blanks. Mails and pages that the message cites are
 * other people's words, and call nothing.
 */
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
