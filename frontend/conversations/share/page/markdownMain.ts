import { markdownReader, markdownToHtml } from "../../../../shared/markdownToHtml.ts";
import type { PageLibraries } from "./PageData.ts";

markdownReader.set({ linkify: true });
Object.assign(globalThis, { renderMarkdown: markdownToHtml } satisfies Partial<PageLibraries>);
