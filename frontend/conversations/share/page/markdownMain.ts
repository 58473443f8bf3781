/*
 * Publishes the shared Markdown renderer as the global `renderMarkdown`, which the viewer script
 * reads.
 */
import { markdownToHtml } from "../../../../shared/markdownToHtml.ts";
import type { PageLibraries } from "./PageData.ts";

Object.assign(globalThis, { renderMarkdown: markdownToHtml } satisfies Partial<PageLibraries>);
