import { once } from "../../../shared/once.ts";
import { toBase64 } from "../../shell/base64.ts";
import { getTexts } from "../../shell/i18n/language.ts";
import { drawnBlockTexts } from "../../shell/i18n/texts/drawnBlocks.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { failureText } from "../../shell/toasts/showFailure.ts";
import type { BlockRenderer } from "./BlockRenderer.ts";
import { BoundedCache } from "./BoundedCache.ts";

const CACHE_MAX = 100;

const log = createLogger("MermaidBlock");

const drawings = new BoundedCache<{ id: string; svg: string }>(CACHE_MAX);

/** Neighbouring colours can be told apart, and dark text is readable on each of them. */
const CHART_COLOURS = [
  ...["#e39b7b", "#8fb3d9", "#a9c48a", "#e6c36a", "#b9a3d6", "#7fc2b8"],
  ...["#e59aae", "#c2b280", "#9aa8c7", "#d4a373", "#9fc3a1", "#cdb4db"],
];

const getMermaid = once(async () => {
  const { default: mermaid } = await import("mermaid");
  const { fontFamily } = getComputedStyle(document.body);
  mermaid.initialize({
    startOnLoad: false,
    securityLevel: "strict",
    suppressErrorRendering: true,
    theme: "base",
    fontFamily,
    themeVariables: {
      primaryColor: "#faf0e6",
      primaryTextColor: "#29261b",
      primaryBorderColor: "#d97757",
      lineColor: "#888579",
      secondaryColor: "#f5f0ea",
      tertiaryColor: "#ebe6df",
      ...Object.fromEntries(CHART_COLOURS.map((colour, place) => [`pie${place + 1}`, colour])),
      pieOpacity: 1,
      pieStrokeColor: "#ffffff",
      pieOuterStrokeColor: "#ffffff",
      xyChart: { backgroundColor: "transparent", plotColorPalette: CHART_COLOURS.join(",") },
      fontFamily,
    },
  });
  return mermaid;
});

function newRenderId(): string {
  return `mermaid-${Date.now().toString(36)}${Math.random().toString(36).slice(2, 8)}`;
}

/** Mermaid measures texts in elements that it adds to the page, and may leave them there. */
function cleanupMermaidArtifacts(id: string): void {
  for (const leftover of document.querySelectorAll(`#${id}, #d${id}`)) leftover.remove();
}

export const mermaidDiagram: BlockRenderer = {
  fallbackLanguage: "mermaid",
  debounceMs: 300,
  errorSettleMs: 1000,
  maxHeight: 400,

  cached(code) {
    const drawing = drawings.get(code);
    // The drawing's styles and arrowheads refer to its id, which must be unique when the same diagram is in the page
    // twice.
    return drawing?.svg.replaceAll(drawing.id, newRenderId());
  },

  async render(code) {
    const id = newRenderId();
    try {
      const drawn = await (await getMermaid()).render(id, code);
      // The name that screen readers say. If the diagram has a title of its own, they say that instead.
      const svg = drawn.svg.replace("<svg ", `<svg aria-label="${getTexts(drawnBlockTexts).diagram.name}" `);
      drawings.set(code, { id, svg });
      return svg;
    } catch (error) {
      log.warn("render failed:", failureText(error));
      throw error;
    } finally {
      cleanupMermaidArtifacts(id);
    }
  },

  async captureImage(_code, container) {
    const svg = container.querySelector("svg");
    if (!svg) return undefined;
    const file = new TextEncoder().encode(new XMLSerializer().serializeToString(svg));
    return `data:image/svg+xml;base64,${toBase64(file)}`;
  },

  buildFullscreenHtml: (_code, container) =>
    `<!doctype html><html><head><meta charset="utf-8"><style>body{display:flex;flex-direction:column;align-items:center;margin:0;padding:40px;overflow:auto;background:#fff}svg{max-width:100%;height:auto}</style></head><body>${container.innerHTML}</body></html>`,
};
