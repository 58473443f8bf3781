import type { Feature } from "../../shell/features/Feature.ts";

export const drawnBlocks: Feature = {
  fences: [
    { language: "mermaid", load: () => import("./MermaidBlock.tsx") },
    { language: "html", supportsStreamingPreview: true, load: () => import("./HtmlWidgetBlock.tsx") },
    { language: "svg", load: () => import("./SvgHtmlBlock.tsx") },
  ],
};
