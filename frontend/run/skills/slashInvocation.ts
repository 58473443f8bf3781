/** A "/" at the start or after white space. */
const SLASH = /(?<=^|\s)\/(?=\S)/;

/**
 * The skills that a message calls with "/name", and what else it says. A name may hold slashes and blanks only when
 * it is `known`: any other word with a second slash is a path, and stays.
 */
export function readSlashInvocation(
  text: string,
  known: readonly string[],
): { names: string[]; args: string } {
  const [first, ...afterSlashes] = text.split(SLASH);
  const longestFirst = known.toSorted((a, b) => b.length - a.length);
  const names: string[] = [];
  const rests = afterSlashes.map((piece) => {
    const name =
      longestFirst.find((each) => piece.startsWith(each) && !/\S/.test(piece.charAt(each.length))) ??
      /^[^\s/]+(?=\s|$)/.exec(piece)?.[0];
    if (name === undefined) return `/${piece}`;
    names.push(name);
    return piece.slice(name.length);
  });
  const args = [first, ...rests]
    .join("")
    .replace(/[ \t]{2,}/g, " ")
    .trim();
  return { names, args };
}
