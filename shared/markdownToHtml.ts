import MarkdownIt from "markdown-it";
import cjkFriendly from "markdown-it-cjk-friendly";
import { alignItems } from "./alignItems.ts";
import { removeMarks, withMarks } from "./markdownMarks.ts";

/** Raw HTML stays text, and no script address becomes a link. So the HTML that this makes needs no sanitiser. */
export const markdownReader = new MarkdownIt({ html: false, breaks: true, linkify: true })
  .disable("lheading")
  .use(cjkFriendly);

markdownReader.core.ruler.after("normalize", "marks", (state) => {
  state.src = withMarks(alignItems(state.src));
});
const { normalizeLink, validateLink, renderer } = markdownReader;
markdownReader.normalizeLink = (address) => normalizeLink(removeMarks(address));
markdownReader.validateLink = (address) => address.startsWith("file:") || validateLink(address);

renderer.rules.table_open = () => '<table border="1" cellpadding="6" style="border-collapse: collapse">\n';

/** The number of the latest list item, for each level of nesting. */
const numbers: number[] = [];
/**
 * HTML counts on from a list's first number, and so would turn "20. April" below "15. März" into "16. April". Some mail
 * programs ignore the number of a single item, so a new list begins wherever the numbers jump.
 */
renderer.rules.list_item_open = (tokens, place) => {
  const { info = "", level = 0 } = tokens[place] ?? {};
  const isFirst = tokens[place - 1]?.type !== "list_item_close";
  const isNext = Number(info) === (numbers[level] ?? 0) + 1;
  numbers[level] = Number(info);
  return !info || isFirst || isNext ? "<li>" : `</ol>\n<ol start="${info}">\n<li>`;
};

/** Turns Markdown into HTML for people who read it outside of the program, such as in a mail. */
export function markdownToHtml(markdown: string): string {
  return (
    removeMarks(markdownReader.render(markdown))
      // "<br>" is the only HTML tag that takes effect: models have no other way to put several lines into the cell of a
      // table.
      .replace(/<code.*?<\/code>|&lt;br ?\/?&gt;(?:<br>)?/gis, (found) => (found[1] === "c" ? found : "<br>"))
      // On another computer, a link to a file leads nowhere.
      .replace(/<a href="(?!https?:|mailto:|tel:)[^"]*"[^>]*>(.*?)<\/a>/gis, "$1")
      .replace(/(?<=<li>(?:<p>)?)\[[ x]\](?= )/gi, (box) => (box === "[ ]" ? "☐" : "☑"))
  );
}
