import type { Actions } from "../actions.ts";
import type { CellRange } from "../cells/CellRange.ts";
import { cssClass, h, mark, place, textInput } from "../dom/elements.ts";
import type { Pane, SheetLayout } from "../layout/SheetLayout.ts";
import type { Band, Track } from "../layout/Track.ts";
import type { SheetModel } from "../model/SheetModel.ts";
import { isSingleSelected } from "../model/selection.ts";
import { t } from "../texts/locale.ts";
import { clipToPane, frameAround } from "./frames.ts";

/** The selection's frames in one pane. Frozen cells make up to four panes, and a selection may reach over several. */
function paneElements() {
  const area = h("div", "selector-area", {}, h("div", "selector-corner"));
  const clipboard = h("div", "selector-clipboard");
  const autofill = h("div", "selector-autofill");
  return { el: h("div", "selector", {}, area, clipboard, autofill), area, clipboard, autofill };
}

/**
 * The frames around the selected cells, the copied cells and the cells to be filled. Also the text field that usually
 * has the keyboard focus while no cell is being edited.
 */
export class Selector {
  readonly el: HTMLElement;
  /** Invisible, except while an input method composes in it. Any text that arrives here starts an edit of the cell. */
  readonly input = textInput("hide-input", t("label.cells"));
  /** The range that the fill handle is being dragged over. */
  autofill: CellRange | undefined;
  readonly #panes = [paneElements(), paneElements(), paneElements(), paneElements()];

  constructor({ report, allows }: Actions) {
    const { input } = this;
    this.el = h("div", "selectors", {}, ...this.#panes.map(({ el }) => el));
    const handOver = () => {
      const text = input.value;
      input.value = "";
      mark(input, "composing", false);
      if (text !== "") report({ type: "start-edit", text });
    };
    input.addEventListener("focus", () => {
      input.readOnly = !allows({ type: "start-edit" });
    });
    input.addEventListener("compositionstart", () => mark(input, "composing", true));
    input.addEventListener("compositionend", handOver);
    input.addEventListener("input", (event) => {
      if (!event.isComposing) handOver();
    });
  }

  static isFillHandle(target: EventTarget | null): boolean {
    return target instanceof Element && target.classList.contains(cssClass("selector-corner"));
  }

  /** `shown` is "picking" while the user selects cells as a reference for the formula that is being written. */
  update(model: SheetModel, layout: SheetLayout, shown: "selection" | "picking" | "nothing"): void {
    mark(this.el, "formula-reference-mode", shown === "picking");
    mark(this.el, "several", !isSingleSelected(model));
    layout.panes.forEach((pane, number) => {
      const { el, area, clipboard, autofill } = this.#panes[number] as ReturnType<typeof paneElements>;
      clipToPane(el, pane);
      placeFrame(area, shown === "nothing" ? undefined : model.selector.range, layout, pane);
      placeFrame(clipboard, model.clipboard?.range, layout, pane);
      placeFrame(autofill, this.autofill, layout, pane);
    });
    const cell = layout.getRect(model.areaAt(model.selector.ri, model.selector.ci));
    const within = (start: number, { header, length }: Track) =>
      Math.max(header, Math.min(start, length - 20));
    place(this.input, { ...cell, left: within(cell.left, layout.cols), top: within(cell.top, layout.rows) });
  }
}

function placeFrame(frame: HTMLElement, range: CellRange | undefined, layout: SheetLayout, pane: Pane): void {
  const rect = range && layout.sheetRect(range);
  const reaches = (start: number, size: number, { from, to, shift }: Band) =>
    size > 0 && from < to && start + shift < to && start + size + shift > from;
  const isShown =
    rect && reaches(rect.top, rect.height, pane.rows) && reaches(rect.left, rect.width, pane.cols);
  frame.toggleAttribute("hidden", !isShown);
  if (isShown) place(frame, frameAround(layout.inView(rect, pane), pane));
}
