import highlighter from "highlight.js/lib/common";
import type { PageLibraries } from "./PageData.ts";

/**
 * Leaves code without a known language plain. Guessing the language takes long, and would colour plain text such as
 * letters and addresses.
 */
function highlightCode(element: HTMLElement): void {
  const language = /language-(\S+)/.exec(element.className)?.[1];
  if (language && highlighter.getLanguage(language)) highlighter.highlightElement(element);
}

Object.assign(globalThis, { highlightCode } satisfies Partial<PageLibraries>);
