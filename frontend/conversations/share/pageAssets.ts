import tokens from "../../styles/tokens.css?raw";
import type { PageAssets } from "./conversationToHtml.ts";
import styles from "./page/page.css?raw";

const LOGO_SIZE = 96;

/**
 * Loads the styles and scripts of the exported page. The build makes one file of each script, beside the program's
 * pages.
 */
export async function loadPageAssets(): Promise<PageAssets> {
  const [markdownRenderer, codeHighlighter, viewerScript] = await Promise.all([
    readScript("/export-markdown.js"),
    readScript("/export-highlighter.js"),
    readScript("/export-viewer.js"),
  ]);
  return { css: tokens + styles, markdownRenderer, codeHighlighter, viewerScript };
}

async function readScript(path: string): Promise<string> {
  const response = await fetch(path);
  if (!response.ok) throw new Error(`${path}: HTTP ${response.status}`);
  return response.text();
}

/** The product's logo as a data URL. Gives an empty text when it cannot be drawn, and the page then has no logo. */
export async function loadExportLogo(): Promise<string> {
  try {
    const picture = Object.assign(new Image(), { src: "/icon.png" });
    await picture.decode();
    const canvas = Object.assign(document.createElement("canvas"), { width: LOGO_SIZE, height: LOGO_SIZE });
    canvas.getContext("2d")?.drawImage(picture, 0, 0, LOGO_SIZE, LOGO_SIZE);
    return canvas.toDataURL("image/png");
  } catch {
    return "";
  }
}
