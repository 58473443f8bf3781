import MarkdownIt from "markdown-it";
import cjkFriendly from "markdown-it-cjk-friendly";
import type { PageLibraries } from "./PageData.ts";

// Raw HTML stays text and no script address becomes a link, so what it gives needs no sanitiser.
const markdown = new MarkdownIt({ html: false, breaks: true, linkify: true }).use(cjkFriendly);

Object.assign(globalThis, {
  renderMarkdown: (text) => markdown.render(text),
} satisfies Partial<PageLibraries>);
