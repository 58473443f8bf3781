// Markdown misreads some signs that are meant as they stand, such as the stars in "60*40*30 cm". `withMarks` puts
// invisible characters in their place before the text is parsed. `removeMarks` restores the signs in the result, so
// that code stays as it was.

/**
 * Replaces a star that multiplies or hides digits: "60*40*30 cm" and "138****5678" contain no emphasis, but "*仅供参考*"
 * does.
 */
const TIMES_MARK = "\u2063";
const TIMES = /(?<=[\p{L}\d)）%])\*(?=[\p{L}\d(（])|(?<=\d)\*{3,}(?=\d)/gu;

/**
 * Replaces the ">" of ">500 pcs" or ">US$ 500" at the beginning of a line or a list item. Markdown would take it for a
 * quotation.
 */
const MORE_MARK = "\u2064";
const MORE =
  /(?<=^[ \t]*(?:[-*+]|\d{1,9}[.)])[ \t]+)>(?= ?[A-Z\p{Sc}=]{0,4} ?\d)|(?<=^[ \t]*)>(?! )(?=[A-Z\p{Sc}=]{0,4} ?\d)/gmu;

/**
 * Put behind a backslash in a Windows path. Before a sign such as "_", Markdown would take the backslash for an escape
 * and drop it.
 */
const PLAIN_MARK = "\u2061";
/** Replaces a blank in the target of a link. Markdown would end the target there. */
const BLANK_MARK = "\u2062";

/** A Windows path, from its drive or computer on. It may match some text behind the path too, which does no harm. */
const WINDOWS_PATH = /(?:(?<![a-z\d])[a-z]:|(?<![\\\w])\\(?=\\[^\\\s]+\\))(?:\\[^\\\n<>"|?*`]*)+/gi;
/** The target of a Markdown link: what stands in its round brackets, which may contain further ones. */
const LINK_TARGET = /(?<=\]\()[^()\n]*(?:\([^()\n]*\)[^()\n]*)*(?=\))/g;
const FILE_TARGET = /^(?:\/|~\/|[a-z]:[\\/]|\\\\|sandbox:|file:)|\.[a-z\d]{2,5}$/i;

/**
 * Puts invisible characters into a text, so that Markdown changes neither its file paths nor the stars and ">" beside
 * its figures.
 */
export function withMarks(markdown: string): string {
  return markdown
    .replace(WINDOWS_PATH, (path) => path.replace(/\\(?=[!-/:-@[-`{-~]|$)/g, `\\${PLAIN_MARK}`))
    .replace(LINK_TARGET, (target) => {
      const path = target.trim();
      // A target with a title behind it, or in angle brackets, is not only a path.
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
