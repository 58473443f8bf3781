import { parseHtmlClipboard } from "../chrome/htmlClipboard.ts";
import { formatClipboard } from "../model/copy.ts";
import { type PasteKind, pasteFromText, pasteTable } from "../model/paste.ts";
import type { SheetModel } from "../model/SheetModel.ts";
import type { Surface } from "./Surface.ts";

/**
 * Puts the selected cells on the system's clipboard. A copy event brings `data` for this; a menu entry has none and
 * asks the browser. If the browser refuses, the clipboard stays as it is.
 */
export function copyToSystemClipboard(model: SheetModel, data: DataTransfer | undefined): void {
  const { text, html } = formatClipboard(model, model.selector.range);
  const forms = { "text/plain": text, "text/html": html };
  if (data) {
    for (const [type, content] of Object.entries(forms)) data.setData(type, content);
    return;
  }
  const blobs = Object.entries(forms).map(([type, content]) => [type, new Blob([content], { type })]);
  navigator.clipboard
    ?.write([new ClipboardItem(Object.fromEntries(blobs))])
    .catch(() => navigator.clipboard.writeText(text))
    .catch(() => {});
}

/**
 * Pastes the table from a paste event or, if there is none, plain text. Formats alone can only be pasted from cells
 * that were copied in this grid.
 */
export function pasteFromSystemClipboard(
  surface: Surface,
  what: PasteKind,
  data: DataTransfer | undefined,
): void {
  const model = surface.data;
  if (what === "format") return;
  if (data) {
    const table =
      what === "all" ? parseHtmlClipboard(data.getData("text/html"), model.settings.style) : undefined;
    if (table) pasteTable(model, table);
    else pasteFromText(model, data.getData("text/plain"));
    return;
  }
  const apply = (text: string) => {
    if (surface.lifetime.ended) return;
    pasteFromText(model, text);
    surface.refresh();
    surface.events.fire("pasted-clipboard", model.getData().rows);
  };
  navigator.clipboard?.readText().then(apply, () => {});
}
