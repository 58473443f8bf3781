/** Stands between a backslash and the sign behind it, which would take the backslash away. */
const BACKSLASH_MARK = "\u2061";
/** Stands for a blank, at which the target of a link would end. */
const BLANK_MARK = "\u2062";

/** A drive or a computer with what follows; more than its path does no harm. */
const WINDOWS_PATH = /(?:(?<![a-z\d])[a-z]:|(?<![\\\w])\\(?=\\[^\\\s]+\\))(?:\\[^\\\n<>:"|?*`]*)+/gi;
/** In round brackets that may hold further ones. */
const LINK_TARGET = /(?<=\]\()[^()\n]*(?:\([^()\n]*\)[^()\n]*)*(?=\))/g;
const FILE_TARGET = /^(?:\/|~\/|[a-z]:[\\/]|\\\\|sandbox:|file:)|\.[a-z\d]{2,5}$/i;

/**
 * Has markdown leave the paths of files as they are written: with backslashes, and with blanks where a link or a picture
 * names them. `removePathMarks` belongs to it: it leaves code as it was.
 */
export function keepPaths(markdown: string): string {
  return markdown
    .replace(WINDOWS_PATH, (path) => path.replace(/\\(?=[!-/:-@[-`{-~]|$)/g, `\\${BACKSLASH_MARK}`))
    .replace(LINK_TARGET, (target) => {
      const path = target.trim();
      // With a title behind it, or in angle brackets, it is no path alone.
      const isPath = FILE_TARGET.test(path) && !/^<|["']$/.test(path);
      return isPath ? path.replaceAll(" ", BLANK_MARK) : target;
    });
}

export function removePathMarks(text: string): string {
  return text.replaceAll(BACKSLASH_MARK, "").replaceAll(BLANK_MARK, " ");
}
