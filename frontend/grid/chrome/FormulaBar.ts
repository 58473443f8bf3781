/*
 * Joins two text fields to the sheet: one shows and takes a cell address, the other shows and
 * edits the active cell's text. User input goes out through `report`, and `update` brings the
 * model's state back into the fields. `#typed` is set on input and cleared by `finish` or
 * `#abandon`; while it is set, `update` leaves the text alone. `#shown` keeps the last address and
 * the sheet's size for `#navigate`.
 */
import { formatAddress, parseAddress } from "../../../shared/workbook/address.ts";
import type { Actions } from "../actions.ts";
import { h, isComposing, textInput } from "../dom/elements.ts";
import type { CellPlace, SheetModel } from "../model/SheetModel.ts";
import { t } from "../texts/locale.ts";

/** Stands for a line break in the formula bar, because an `<input>` drops real ones. */
const LINE_BREAK = "↵";

/** The bar with the address and the text of the active cell. Typing another address goes to that cell. */
export class FormulaBar {
  readonly el: HTMLElement;
  readonly #address = textInput("address", t("label.cellAddress"), { title: t("label.goToCell") });
  readonly #content = textInput("content", t("label.cellContent"));
  readonly #actions: Actions;
  #shown = { address: "", rows: 0, cols: 0 };
  #typed = false;

  /** `leave` hands the keyboard back to the cells. */
  constructor(actions: Actions, leave: () => void) {
    this.#actions = actions;
    const [address, content] = [this.#address, this.#content];
    this.el = h(
      "div",
      "formula-bar",
      {},
      address,
      h("span", "formula-sign", { "aria-hidden": "true" }, "fx"),
      content,
    );
    for (const field of [address, content]) {
      field.addEventListener("focus", () => actions.report({ type: "finish-edit" }));
      field.addEventListener("keydown", (event) => {
        event.stopPropagation();
        if (isComposing(event) || (event.key !== "Enter" && event.key !== "Escape")) return;
        event.preventDefault();
        // Must come before `leave`: once the focus goes, the blur handlers run, and they would
        // commit the typed text and go to the typed address.
        if (event.key === "Escape") this.#abandon();
        leave();
      });
    }
    address.addEventListener("focus", () => address.select());
    address.addEventListener("blur", () => this.#navigate());
    content.addEventListener("input", () => {
      this.#typed = true;
      actions.report({ type: "input", text: this.#text });
    });
    content.addEventListener("blur", () => this.finish());
  }

  update(model: SheetModel, { ri, ci }: CellPlace): void {
    this.#shown = {
      address: formatAddress(ci, ri),
      rows: model.content.rows.len,
      cols: model.content.cols.len,
    };
    // An address that is being typed is not overwritten; `#navigate` puts the current one back on
    // blur.
    if (document.activeElement !== this.#address) this.#address.value = this.#shown.address;
    if (this.#typed) return;
    const text = model.getCellTextOrDefault(ri, ci).replace(/\r?\n/g, LINE_BREAK);
    if (this.#content.value !== text) this.#content.value = text;
    this.#content.readOnly = !this.#actions.allows({ type: "start-edit" });
    this.#content.disabled = this.#content.readOnly || !model.canEditCell(ri, ci);
  }

  /** Commits what has been typed. */
  finish(): void {
    if (!this.#typed) return;
    // Cleared before the report, so that an `update` during the commit can refresh the field.
    this.#typed = false;
    this.#actions.report({ type: "commit", text: this.#text });
  }

  get #text(): string {
    return this.#content.value.replaceAll(LINE_BREAK, "\n");
  }

  #abandon(): void {
    this.#address.value = this.#shown.address;
    this.#typed = false;
    this.#actions.report({ type: "cancel-edit" });
  }

  #navigate(): void {
    const typed = this.#address.value.trim().toUpperCase();
    const { address, rows, cols } = this.#shown;
    // A text that is no address leaves the array empty, and the defaults lie just outside the
    // sheet. With 26 columns, "12" gives `ci` 26, which fails the check below, so nothing is
    // reported.
    const [ci = cols, ri = rows] = (/^[A-Z]+[1-9]\d*$/.test(typed) && parseAddress(typed)) || [];
    this.#address.value = address;
    if (ri < rows && ci < cols) this.#actions.report({ type: "go-to", cell: { ri, ci } });
  }
}
