import { callListener } from "../../shared/callListener.ts";
import "./styles/sheet.css";
import "./styles/chrome.css";
import "./styles/forms.css";
import { parseAddress } from "../../shared/workbook/address.ts";
import { storedRow } from "./cells/address.ts";
import { type SheetMenuKey, SheetTabBar } from "./chrome/SheetTabBar.ts";
import type { ExtraTools } from "./chrome/Toolbar.ts";
import { h } from "./dom/elements.ts";
import { Lifetime } from "./dom/Lifetime.ts";
import type { GridEventName, GridHandler } from "./events.ts";
import { passesValidations } from "./model/annotations.ts";
import { SheetModel } from "./model/SheetModel.ts";
import {
  findAllInSheets,
  findFirstMatch,
  findNextMatch,
  type Match,
  replaceAllInSheets,
  replaceCellText,
  type SearchedSheet,
  type SearchOptions,
} from "./search/findReplace.ts";
import { parseSpreadsheetLink } from "./search/spreadsheetLink.ts";
import type { SettingsOptions } from "./settings.ts";
import type { Cell, CellStyle, GridSheetData, Hyperlink } from "./sheetRecord.ts";
import type { GridTexts } from "./texts/en.ts";
import { languageInUse, locale } from "./texts/locale.ts";
import { autoFitColumns } from "./view/autoFitColumns.ts";
import { Sheet } from "./view/Sheet.ts";

export interface SpreadsheetOptions extends SettingsOptions {
  extraTools?: ExtraTools;
}

/**
 * The grid's interface for the page that embeds it: sheets go in, sheets and events come out. It opens no link, saves
 * nothing and has no find panel; it only fires an event when the user asks for one of these. Under an element of the
 * class "tavo-spreadsheet" it takes the application's colours. A call with an index outside the list of sheets does
 * nothing.
 */
export class Spreadsheet {
  readonly #options: SettingsOptions;
  readonly #lifetime = new Lifetime();
  readonly #rootEl = h("div", "root", { lang: languageInUse() });
  readonly #sheet: Sheet;
  readonly #tabBar: SheetTabBar | undefined;
  #datas: SheetModel[] = [];
  /** The number of the next sheet. A sheet that comes without a name is called by it: "sheet1", "sheet2". */
  #sheetIndex = 1;
  #sheetChangeListeners: ((index: number) => void)[] = [];

  /** Sets the language of all grids that are made after this call. The text tables are in `texts/tables.ts`. */
  static locale(lang: string, messages: GridTexts): void {
    locale(lang, messages);
  }

  constructor(container: HTMLElement | string, { extraTools, ...options }: SpreadsheetOptions = {}) {
    const host = typeof container === "string" ? document.querySelector(container) : container;
    if (!host) throw new Error(`No element matches ${container}`);
    this.#options = options;
    const first = this.#makeSheet();
    this.#datas = [first];
    this.#sheet = new Sheet(this.#rootEl, this.#lifetime, first, extraTools);
    if (first.settings.showTabBar) {
      const commands = {
        add: () => this.#show(this.addSheet()),
        show: (index: number) => this.#switchTo(index),
        menu: (key: SheetMenuKey) => this.handleSheetMenu(key),
        rename: (index: number, name: string) => this.#rename(index, name),
        move: (from: number, to: number) => this.moveSheetTo(from, to),
      };
      this.#tabBar = new SheetTabBar(this.#lifetime, commands, first.settings.mode !== "read");
      this.#rootEl.append(this.#tabBar.el);
    }
    this.#rootEl.addEventListener("contextmenu", (event) => {
      event.preventDefault();
      event.stopPropagation();
    });
    host.append(this.#rootEl);
    this.#show(first);
  }

  /** The sheet that is shown. */
  get data(): SheetModel {
    return this.#sheet.surface.data;
  }

  /** Replaces all sheets; an empty list leaves one empty sheet. The records stay in use, and are never changed. */
  loadData(data: GridSheetData | readonly GridSheetData[]): this {
    this.#sheet.finishEdit();
    const sheets = [data].flat().map((record) => this.#makeSheet(record.name).setData(record));
    const [first = this.#makeSheet()] = sheets;
    this.#datas = [first, ...sheets.slice(1)];
    this.#show(first);
    return this;
  }

  /** The records share their row objects with the grid: copy a row before changing it. */
  getData(): GridSheetData[] {
    return this.#datas.map((model) => model.getData());
  }

  /** Appends a sheet without showing it. */
  addSheet(name?: string): SheetModel {
    const model = this.#makeSheet(name);
    this.#datas.push(model);
    this.#showTabs();
    return model;
  }

  /** Acts on the sheet whose tab was last right-clicked. */
  handleSheetMenu(key: SheetMenuKey): this {
    const index = this.#tabBar?.contextIndex;
    if (index === undefined) return this;
    if (key === "rename") this.#tabBar?.startRename(index);
    else if (key === "duplicate") this.duplicateSheet(index);
    else this.deleteSheet();
    return this;
  }

  /** Deletes the sheet whose tab was last right-clicked, unless it is the only one. */
  deleteSheet(): this {
    const model = this.#datas[this.#tabBar?.contextIndex ?? -1];
    if (!model || this.#datas.length === 1) return this;
    this.#datas = this.#datas.filter((each) => each !== model);
    if (model === this.data) this.#switchTo(0);
    return this.#sheetsChanged();
  }

  moveSheetTo(from: number, to: number): this {
    const model = this.#datas[from];
    if (!model || !this.#datas[to] || from === to) return this;
    const activeBefore = this.getActiveSheetIndex();
    this.#datas = this.#datas.toSpliced(from, 1).toSpliced(to, 0, model);
    if (this.getActiveSheetIndex() !== activeBefore) this.#announceActiveSheet();
    return this.#sheetsChanged();
  }

  /** Puts a copy right after the sheet and shows it. */
  duplicateSheet(sourceIndex: number): this {
    const source = this.#datas[sourceIndex];
    if (!source) return this;
    this.#sheet.finishEdit();
    const name = this.uniqueSheetName(source.name);
    this.#datas.splice(sourceIndex + 1, 0, this.#newModel(name).setData({ ...source.getData(), name }));
    this.#switchTo(sourceIndex + 1);
    return this.#sheetsChanged();
  }

  uniqueSheetName(base: string): string {
    const stem = base.trim() || "Sheet";
    let name = stem;
    for (let number = 2; this.#datas.some((model) => model.name === name); number++)
      name = `${stem} (${number})`;
    return name;
  }

  getActiveSheetIndex(): number {
    return Math.max(0, this.#datas.indexOf(this.data));
  }

  activateSheet(index: number): this {
    if (index !== this.getActiveSheetIndex()) this.#switchTo(index);
    return this;
  }

  /** Sets the text of a cell, as one undo step. */
  cellText(ri: number, ci: number, text: string, sheetIndex = 0): this {
    const model = this.#datas[sheetIndex];
    if (!model) return this;
    this.#sheet.finishEdit();
    // The caller knows of this change, so it fires no `change` event.
    const { change } = model;
    model.change = () => {};
    model.setCellText(ri, ci, text, "finished");
    model.change = change;
    return this;
  }

  cell(ri: number, ci: number, sheetIndex = 0): Cell | undefined {
    return this.#datas[sheetIndex]?.getCell(ri, ci);
  }

  cellStyle(ri: number, ci: number, sheetIndex = 0): CellStyle | undefined {
    return this.#datas[sheetIndex]?.getCellStyle(ri, ci);
  }

  getSelection(): Match {
    const { ri, ci } = this.data.selector;
    return { ri, ci, sheetIndex: this.getActiveSheetIndex() };
  }

  /** Shows the sheet and selects the cell. In a sheet that is too small for it, the nearest cell is selected. */
  scrollToCell(ri: number, ci: number, sheetIndex = 0): this {
    const content = this.#datas[sheetIndex]?.content;
    if (!content) return this;
    const within = (index: number, count: number) => Math.max(0, Math.min(index, count - 1));
    this.activateSheet(sheetIndex);
    this.#sheet.scrollToCell({ ri: within(ri, content.rows.len), ci: within(ci, content.cols.len) });
    return this;
  }

  /** A match gives the number of the stored row. In a sorted sheet that row may be shown elsewhere. */
  gotoMatch({ ri, ci, sheetIndex }: Match): this {
    const shownAt = this.#datas[sheetIndex]?.content.rowView.shownAt(storedRow(ri));
    return shownAt === undefined ? this : this.scrollToCell(shownAt, ci, sheetIndex);
  }

  followHyperlink({ link }: Hyperlink): this {
    const target = parseSpreadsheetLink(link);
    if (target.kind === "external") {
      this.#sheet.surface.events.fire("open-external-link", target.address);
      return this;
    }
    const [ci, ri] = parseAddress(target.cell) ?? [0, 0];
    return this.gotoMatch({
      ri,
      ci,
      sheetIndex: this.#datas.findIndex(({ name }) => name === target.sheetName),
    });
  }

  autoFitColumns(sheetIndex = this.getActiveSheetIndex()): this {
    const model = this.#datas[sheetIndex];
    if (model) autoFitColumns(model);
    this.#sheet.surface.refresh();
    return this;
  }

  findAll(text: string, options?: SearchOptions): Match[] {
    return findAllInSheets(this.getData(), text, options, this.getActiveSheetIndex());
  }

  /** Finds what the user sees: rows that a filter hides are passed over. */
  findFirst(text: string, options?: SearchOptions): Match | undefined {
    return findFirstMatch(this.#sheetsAsShown(), text, options, this.getActiveSheetIndex());
  }

  /** Finds the next match after `from` or, with `backward`, the one before it. Hidden rows are passed over, too. */
  findNext(text: string, from: Match, options?: SearchOptions, backward = false): Match | undefined {
    const active = this.getActiveSheetIndex();
    return findNextMatch(this.#sheetsAsShown(), text, from, options, active, backward);
  }

  /** Returns whether the cell's text changed. */
  replaceAt(match: Match, findText: string, replaceText: string, options?: SearchOptions): boolean {
    return (
      this.#replace((sheets) =>
        replaceCellText(sheets, match, findText, replaceText, options) ? [match] : [],
      ) > 0
    );
  }

  /** Returns the number of cells that changed. */
  replaceAll(findText: string, replaceText: string, options?: SearchOptions): number {
    return this.#replace((sheets) =>
      replaceAllInSheets(sheets, findText, replaceText, options, this.getActiveSheetIndex()),
    );
  }

  /** Whether every cell of the shown sheet passes its validation. */
  validate(): boolean {
    return passesValidations(this.data);
  }

  /** Paints again, in the colours that the theme has now. */
  reRender(): this {
    const { surface } = this.#sheet;
    surface.table.forgetTheme();
    surface.refresh();
    surface.draw();
    return this;
  }

  /** Lays the grid out again. To be called when the size that the option `view` gives has changed. */
  resize(): this {
    this.#sheet.surface.reset();
    return this;
  }

  setSaveEnabled(enabled: boolean): this {
    this.#sheet.setSaveEnabled(enabled);
    return this;
  }

  on<Name extends GridEventName>(name: Name, callback: GridHandler<Name>): this {
    this.#sheet.on(name, callback);
    return this;
  }

  change(callback: GridHandler<"change">): this {
    return this.on("change", callback);
  }

  onOpenLink(callback: GridHandler<"open-link">): this {
    return this.on("open-link", callback);
  }

  onProtectedCellDblClick(callback: GridHandler<"protected-cell-dblclick">): this {
    return this.on("protected-cell-dblclick", callback);
  }

  onValidationError(callback: GridHandler<"validation-error">): this {
    return this.on("validation-error", callback);
  }

  onSheetChange(callback: (index: number) => void): this {
    this.#sheetChangeListeners.push(callback);
    return this;
  }

  destroy(): void {
    this.#lifetime.end();
    this.#sheet.surface.events.clear();
    this.#sheetChangeListeners = [];
    this.#rootEl.remove();
  }

  #sheetsAsShown(): SearchedSheet[] {
    return this.#datas.map((model) => ({
      rows: model.content.rows.getData(),
      rowView: model.content.rowView,
      textAt: model.shownTexts(),
    }));
  }

  #makeSheet(name?: string): SheetModel {
    const number = this.#sheetIndex++;
    return this.#newModel(name || `sheet${number}`);
  }

  #newModel(name: string): SheetModel {
    const model = new SheetModel(name, this.#options);
    model.change = () => this.#sheet.announceChange(model);
    return model;
  }

  #show(model: SheetModel): void {
    this.#tabBar?.finishRename();
    this.#sheet.resetData(model);
    this.#showTabs();
  }

  #showTabs(): void {
    this.#tabBar?.show(
      this.#datas.map(({ name }) => name),
      this.getActiveSheetIndex(),
    );
  }

  #switchTo(index: number): void {
    const model = this.#datas[index];
    if (!model) return;
    this.#show(model);
    this.#announceActiveSheet();
  }

  #announceActiveSheet(): void {
    for (const listener of this.#sheetChangeListeners) callListener(listener, this.getActiveSheetIndex());
  }

  #sheetsChanged(): this {
    this.#showTabs();
    this.#sheet.announceChange();
    return this;
  }

  #rename(index: number, name: string): void {
    const model = this.#datas[index];
    if (model) model.name = name;
    this.#sheetsChanged();
  }

  /** Replaces texts in the sheets' records, and loads the changed records into the grid. The user can't undo this. */
  #replace(run: (sheets: GridSheetData[]) => Match[]): number {
    this.#sheet.finishEdit();
    const sheets = this.getData();
    const changed = run(sheets);
    if (changed.length === 0) return 0;
    for (const index of new Set(changed.map(({ sheetIndex }) => sheetIndex))) {
      this.#datas[index]?.setData({ rows: sheets[index]?.rows });
    }
    this.#sheet.surface.refresh();
    this.#sheet.announceChange();
    return changed.length;
  }
}
