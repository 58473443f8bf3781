import { alignItems } from "../../../../shared/alignItems.ts";
import { markdown } from "./markdown.ts";
import type { PageLibraries } from "./PageData.ts";

Object.assign(globalThis, {
  renderMarkdown: (text) => markdown.render(alignItems(text)),
} satisfies Partial<PageLibraries>);
