// Runs for one call at a time among a browsed page's own scripts, and leaves nothing there but marks on elements.
import type { PageAutomation } from "../../shared/pageAutomation.ts";
import { act, drag, startDownload } from "./actions.ts";
import { annotate, removeAnnotations } from "./annotations.ts";
import { describe } from "./descriptions.ts";
import { elementsIn, findElement, requireElement } from "./elements.ts";
import { entriesBeside, undone, waiting } from "./entries.ts";
import { fieldNames, openConversation } from "./headings.ts";
import { find } from "./meaning.ts";
import { isField } from "./names.ts";
import {
  captureArea,
  clearStorage,
  isInState,
  readStorage,
  scrollBy,
  scrollIntoView,
  shown,
  shownNext,
  text,
  writeStorage,
} from "./reading.ts";
import { snapshot } from "./snapshot.ts";

export const automation: PageAutomation = {
  snapshot,
  find,
  act,
  startDownload,
  focus: (selector) => (requireElement(selector) as HTMLElement).focus(),
  focused: () =>
    describe(elementsIn(document).filter((each) => each.matches(":focus") && isField(each)))[0] ?? "",
  entriesBeside,
  undone,
  waiting,
  openConversation,
  fieldNames,
  drag,
  exists: (selector) => findElement(selector) !== null,
  readyState: () => document.readyState,
  showsText: (wanted) => text().includes(wanted),
  shown,
  shownNext,
  text,
  html: (selector) => requireElement(selector).innerHTML,
  attribute: (selector, name) => requireElement(selector).getAttribute(name),
  isInState,
  scrollBy,
  scrollIntoView,
  captureArea,
  annotate,
  removeAnnotations,
  fileInput(selector) {
    const element = requireElement(selector, "Element not found");
    // Most are hidden behind a button.
    const inputs = elementsIn(document).filter((each) => each.matches("input[type=file]"));
    const [input] = inputs.includes(element) ? [element] : inputs;
    if (input && (input === element || inputs.length === 1)) return input;
    const lines = describe(inputs).map((line) => `\n- ${line}`);
    throw new Error(
      `元素 ${selector} 不接受文件${lines.length > 0 ? `，接受文件的有：${lines.join("")}` : ""}`,
    );
  },
  readStorage,
  writeStorage,
  clearStorage,
};
