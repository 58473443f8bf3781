// Invisible signs stand for what Markdown would take for something else. Its readers put them in first, and take them out
// of what they give, so that code stays as it was.

/** For a star that multiplies, or hides digits: "60*40*30 cm" and "138****5678" are no emphasis, "*仅供参考*" is one. */
const TIMES_MARK = "\u2063";
const TIMES = /(?<=[\p{L}\d)）%])\*(?=[\p{L}\d(（])|(?<=\d)\*{3,}(?=\d)/gu;

/** For the sign of ">500 pcs" or ">US$ 500" at the beginning of a line or an item, which is no quotation. */
const MORE_MARK = "\u2064";
const MORE =
  /(?<=^[ \t]*(?:[-*+]|\d{1,9}[.)])[ \t]+)>(?= ?[A-Z\p{Sc}=]{0,4} ?\d)|(?<=^[ \t]*)>(?! )(?=[A-Z\p{Sc}=]{0,4} ?\d)/gmu;

/** Before a sign that would take away its backslash. */
const PLAIN_MARK = "\u2061";
/** For a blank, at which the target of a link would end. */
const BLANK_MARK = "\u2062";

/** A drive or a computer with what follows; more than its path does no harm. */
const WINDOWS_PATH = /(?:(?<![a-z\d])[a-z]:|(?<![\\\w])\\(?=\\[^\\\s]+\\))(?:\\[^\\\n<>"|?*`]*)+/gi;
/** In round brackets that may hold further ones. */
const LINK_TARGET = /(?<=\]\()[^()\n]*(?:\([^()\n]*\)[^()\n]*)*(?=\))/g;
const FILE_TARGET = /^(?:\/|~\/|[a-z]:[\\/]|\\\\|sandbox:|file:)|\.[a-z\d]{2,5}$/i;

/** Paths of files keep their backslashes, and their blanks where a link or a picture names them. */
export function withMarks(markdown: string): string {
  return markdown
    .replace(WINDOWS_PATH, (path) => path.replace(/\\(?=[!-/:-@[-`{-~]|$)/g, `\\${PLAIN_MARK}`))
    .replace(LINK_TARGET, (target) => {
      const path = target.trim();
      // With a title behind it, or in angle brackets, it is no path alone.
      const isPath = FILE_TARGET.test(path) && !/^<|["']$/.test(path);
      return isPath ? path.replaceAll(" ", BLANK_MARK) : target;
    })
    .replace(TIMES, (stars) => TIMES_MARK.repeat(stars.length))
    .replace(MORE, MORE_MARK);
}

export function removeMarks(text: string): string {
  return text
    .replaceAll(PLAIN_MARK, "")
    .replaceAll(BLANK_MARK, " ")
    .replaceAll(TIMES_MARK, "*")
    .replaceAll(MORE_MARK, ">");
}
