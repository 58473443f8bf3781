import { markdown } from "./markdown.ts";
import type { PageLibraries } from "./PageData.ts";

Object.assign(globalThis, {
  renderMarkdown: (text) => markdown.render(text),
} satisfies Partial<PageLibraries>);
