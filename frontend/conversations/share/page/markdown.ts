import MarkdownIt from "markdown-it";
import cjkFriendly from "markdown-it-cjk-friendly";

/** Raw HTML stays text and no script address becomes a link, so what it gives needs no sanitiser. */
export const markdown = new MarkdownIt({ html: false, breaks: true, linkify: true }).use(cjkFriendly);
