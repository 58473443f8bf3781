import { alignItems } from "../../../../shared/alignItems.ts";
import { markTimes, removeTimesMarks } from "../../../../shared/timesSigns.ts";
import { markdown } from "./markdown.ts";
import type { PageLibraries } from "./PageData.ts";

Object.assign(globalThis, {
  renderMarkdown: (text) => removeTimesMarks(markdown.render(markTimes(alignItems(text)))),
} satisfies Partial<PageLibraries>);
