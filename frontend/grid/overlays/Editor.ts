import type { Actions } from "../actions.ts";
import { listValues, parseDate } from "../cells/validator.ts";
import { h, isComposing, mark, place } from "../dom/elements.ts";
import { fontCss, getFontSizePxByPt } from "../fonts.ts";
import { FUNCTION_MENU, type FunctionKey } from "../formula/functions.ts";
import type { SheetLayout } from "../layout/SheetLayout.ts";
import type { CellPlace, SheetModel } from "../model/SheetModel.ts";
import { resolveCellBg, resolveCellColor, type Theme } from "../paint/colors.ts";
import type { Validator } from "../sheetRecord.ts";
import { t } from "../texts/locale.ts";
import { Calendar } from "./Calendar.ts";
import { frameAround } from "./frames.ts";
import { Suggestions } from "./Suggestions.ts";

const EDITOR_AREA_BORDER_INSET = 4;
/** About the width of the widest panel beside the editor. With less room at the right, the panel opens to the left. */
const COMPANION_WIDTH = 240;

type Stretch = [start: number, end: number];

/** The text box over the cell that is being edited. It reports every change; `CellEditing` opens and closes it. */
export class Editor {
  readonly el: HTMLElement;
  readonly #field = h("textarea", "editor-text", {
    "aria-label": t("label.cellEditor"),
    spellcheck: "false",
  });
  readonly #suggestions = new Suggestions(this.#field, (value) => this.#choose(value));
  readonly #calendar: Calendar;
  readonly #actions: Actions;
  #cell: CellPlace | undefined;
  /**
   * The text being edited. It is kept here because a `<textarea>` turns "\r\n" into "\n", and a cell that the user only
   * looked at would count as changed.
   */
  #text = "";
  #validator: Validator | undefined;
  /**
   * While a formula is written, pressing a cell inserts a reference to it. This is the part of the text that the next
   * press replaces.
   */
  #reference: Stretch | undefined;

  constructor(actions: Actions) {
    this.#actions = actions;
    this.#calendar = new Calendar((date) => {
      this.#write(date);
      actions.report({ type: "finish-edit" });
    });
    const field = this.#field;
    this.el = h("div", "editor", { hidden: "" }, field, this.#suggestions.el, this.#calendar.el);
    this.el.addEventListener("mousedown", (event) => {
      event.stopPropagation();
      if (event.target !== field) event.preventDefault();
    });
    field.addEventListener("keydown", (event) => this.#onKey(event));
    field.addEventListener("input", () => {
      this.#reference = undefined;
      this.#changed();
      this.suggest();
    });
  }

  /** The cell that is being edited; undefined while the editor is closed. */
  get cell(): CellPlace | undefined {
    return this.#cell;
  }

  get text(): string {
    return this.#text;
  }

  get hasFocus(): boolean {
    return document.activeElement === this.#field;
  }

  open(cell: CellPlace, text: string, validator: Validator | undefined): void {
    this.#cell = cell;
    this.#text = text;
    this.#validator = validator;
    this.el.hidden = false;
    this.#field.value = text;
    if (validator?.type === "date") this.#calendar.show(parseDate(text));
    if (validator?.type === "list")
      this.#suggestions.show([listValues(validator).map((value) => ({ value }))], text);
  }

  setCursorPosition(position: number): void {
    this.#field.focus({ preventScroll: true });
    this.#field.setSelectionRange(position, position);
  }

  close(): void {
    this.#cell = undefined;
    this.#reference = undefined;
    this.el.hidden = true;
    this.#field.value = "";
    this.#suggestions.hide();
    this.#calendar.hide();
  }

  setFormulaReferenceRange(start: number, end: number): void {
    this.#reference = [start, end];
  }

  /** Writes a reference to the picked cells. It replaces the one picked before, unless the user has typed since. */
  setFormulaReference(reference: string): void {
    const [start, end] = this.#reference ?? [this.#field.selectionStart, this.#field.selectionEnd];
    this.#reference = [start, start + reference.length];
    this.#suggestions.hide();
    this.#write(reference, [start, end]);
  }

  /** Offers the allowed values that hold the text, or the functions that begin with the name at the caret. */
  suggest(): void {
    const validator = this.#validator;
    if (validator?.type === "list") {
      const word = this.#text.toLowerCase();
      const values = listValues(validator).filter((value) => value.toLowerCase().includes(word));
      const exact = values.find((value) => value.toLowerCase() === word);
      this.#suggestions.show([values.map((value) => ({ value }))], exact);
      return;
    }
    const name = validator ? undefined : this.#nameAtCaret();
    const word = name && this.#text.slice(name[0], this.#field.selectionStart).toUpperCase();
    const titleOf = (key: FunctionKey) => t(`formula.${key.toLowerCase() as Lowercase<FunctionKey>}`);
    this.#suggestions.show(
      FUNCTION_MENU.map((keys) =>
        keys
          .filter((key) => word !== undefined && key.startsWith(word))
          .map((key) => ({ value: key, label: titleOf(key) })),
      ),
    );
  }

  /** Lays the editor over its cell, in the cell's font and colours. */
  update(model: SheetModel, layout: SheetLayout, theme: Theme, picking: boolean): void {
    if (!this.#cell) return;
    const { ri, ci } = this.#cell;
    const inSheet = layout.sheetRect(model.areaAt(ri, ci));
    const pane = layout.paneOf(inSheet);
    const rect = frameAround(layout.inView(inSheet), pane);
    place(this.el, rect);
    // The sheet can scroll while another part of the page has the keyboard focus. If the edited cell is scrolled away,
    // its editor is hidden: it would lie over the headers or the frozen cells.
    const isScrolledAway =
      rect.top + rect.height <= pane.rows.from || rect.left + rect.width <= pane.cols.from;
    this.el.style.opacity = isScrolledAway ? "0" : "";
    mark(this.el, "formula-target-mode", picking);
    mark(this.el, "opens-upwards", rect.top > layout.rows.header + layout.rows.area / 2);
    mark(this.el, "opens-leftwards", rect.left + COMPANION_WIDTH > layout.cols.length);

    const { font, bgcolor, color } = model.getCellStyleOrDefault(ri, ci);
    const background = resolveCellBg(bgcolor, theme);
    const lineHeight = getFontSizePxByPt(font.size) + 2;
    const { style } = this.#field;
    this.el.style.backgroundColor = background;
    style.color = resolveCellColor(color, background, theme);
    style.font = fontCss(font);
    style.lineHeight = `${lineHeight}px`;
    // A single line stands in the middle of the cell; more begin at its top.
    style.paddingTop = `${Math.max(0, Math.round((rect.height - EDITOR_AREA_BORDER_INSET - lineHeight) / 2))}px`;
    if (this.#text.includes("\n") || this.#field.scrollHeight > this.#field.clientHeight + 1)
      style.paddingTop = "0";
  }

  /**
   * The letters around the caret, if a function's name could stand there. Right after "=" there may be no letters yet:
   * all functions are then offered.
   */
  #nameAtCaret(): Stretch | undefined {
    const { value, selectionStart: caret } = this.#field;
    const isLetter = (place: number) => /[a-z]/i.test(value[place] ?? "");
    let [start, end] = [caret, caret];
    while (isLetter(start - 1)) start--;
    while (isLetter(end)) end++;
    const before = value.slice(0, start).trimEnd();
    const isInText = before.split('"').length % 2 === 0;
    if (!before.includes("=") || isInText || /[\d$]/.test(value[end] ?? "")) return undefined;
    const fits = start < caret ? "=+-*/(,<>".includes(before.slice(-1)) : before.indexOf("=") === start - 1;
    return fits ? [start, end] : undefined;
  }

  #choose(value: string): void {
    if (this.#validator?.type === "list") {
      this.#write(value);
      return;
    }
    const [start, end] = this.#nameAtCaret() ?? [this.#field.selectionStart, this.#field.selectionEnd];
    this.#reference = undefined;
    this.#write(this.#field.value[end] === "(" ? value : `${value}()`, [start, end]);
    this.setCursorPosition(start + value.length + 1);
  }

  #write(text: string, [start, end]: Stretch = [0, this.#field.value.length]): void {
    this.#field.setRangeText(text, start, end);
    this.setCursorPosition(start + text.length);
    this.#changed();
  }

  #changed(): void {
    this.#text = this.#field.value;
    this.#actions.report({ type: "input", text: this.#text });
  }

  /**
   * Enter and Tab are passed on to the sheet, which ends the edit and moves to the next cell. If the list of
   * suggestions is open, they pick a suggestion instead.
   */
  #onKey(event: KeyboardEvent): void {
    const { key, altKey, ctrlKey } = event;
    if (isComposing(event)) {
      event.stopPropagation();
      return;
    }
    if (key === "Escape") {
      this.#actions.report({ type: "cancel-edit" });
    } else if (key === "Enter" && altKey) {
      const end = this.#field.selectionEnd;
      this.#reference = undefined;
      this.#write("\n", [end, end]);
    } else if (ctrlKey || !this.#suggestions.handleKey(key)) {
      if (key !== "Enter" && key !== "Tab") event.stopPropagation();
      return;
    }
    event.preventDefault();
    event.stopPropagation();
  }
}
