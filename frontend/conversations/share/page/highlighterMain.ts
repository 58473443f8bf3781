import highlighter from "highlight.js/lib/common";
import type { PageLibraries } from "./PageData.ts";

/** A block without a known language stays plain: to guess one takes long, and colours letters and addresses. */
function highlightCode(element: HTMLElement): void {
  const language = /language-(\S+)/.exec(element.className)?.[1];
  if (language && highlighter.getLanguage(language)) highlighter.highlightElement(element);
}

Object.assign(globalThis, { highlightCode } satisfies Partial<PageLibraries>);
