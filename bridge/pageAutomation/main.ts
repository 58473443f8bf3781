// Put into a browsed page for each single call, among the page's own scripts. It leaves nothing there but attributes
// that mark elements.
import type { PageAutomation } from "../../shared/pageAutomation.ts";
import { act, actOnMeaning, drag, startDownload } from "./actions.ts";
import { annotate, removeAnnotations } from "./annotations.ts";
import { hasReached, requireElement } from "./elements.ts";
import {
  captureArea,
  clearStorage,
  isInState,
  readStorage,
  scrollBy,
  scrollIntoView,
  text,
  writeStorage,
} from "./reading.ts";
import { snapshot } from "./snapshot.ts";

export const automation: PageAutomation = {
  snapshot,
  act,
  actOnMeaning,
  startDownload,
  focus: (selector) => (requireElement(selector) as HTMLElement).focus(),
  drag,
  hasReached,
  readyState: () => document.readyState,
  showsText: (wanted) => text().includes(wanted),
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
    if (element instanceof HTMLInputElement && element.type === "file") return element;
    throw new Error("Element is not an input[type=file]");
  },
  readStorage,
  writeStorage,
  clearStorage,
};
