import type { Actions } from "../actions.ts";
import { FormulaBar } from "../chrome/FormulaBar.ts";
import { GridContextMenu } from "../chrome/GridContextMenu.ts";
import { Notice } from "../chrome/Hints.ts";
import { ModalHyperlink } from "../chrome/ModalHyperlink.ts";
import { ModalValidation } from "../chrome/ModalValidation.ts";
import { SortFilter } from "../chrome/SortFilter.ts";
import { type ExtraTools, Toolbar } from "../chrome/Toolbar.ts";
import { h, place } from "../dom/elements.ts";
import type { Lifetime } from "../dom/Lifetime.ts";
import { Emitter } from "../events.ts";
import type { Point } from "../layout/SheetLayout.ts";
import type { SheetModel } from "../model/SheetModel.ts";
import { mendSelection, selectedLines } from "../model/selection.ts";
import { Editor } from "../overlays/Editor.ts";
import { Resizer } from "../overlays/Resizer.ts";
import { Scrollbar } from "../overlays/Scrollbar.ts";
import { Selector } from "../overlays/Selector.ts";
import { SheetImages } from "../overlays/SheetImages.ts";
import { Table } from "../paint/Table.ts";

interface SurfaceSetup {
  lifetime: Lifetime;
  actions: Actions;
  data: SheetModel;
  extraTools: ExtraTools | undefined;
  onScrollbar(offset: Partial<Point>): void;
}

/** All elements that show the present sheet. However much changes at once, they are all redrawn in the same frame. */
export class Surface {
  data: SheetModel;
  saveEnabled = false;
  /** Whether the selection is being used to pick a reference for the formula in the editor. */
  picking = false;
  readonly lifetime: Lifetime;
  readonly events = new Emitter();

  readonly el: HTMLElement;
  /** Lies over the canvas and takes the pointer and the keys. */
  readonly overlay: HTMLElement;
  readonly headerDrop = h("div", "header-drop-indicator", { hidden: "" });
  readonly toolbar: Toolbar;
  readonly formulaBar: FormulaBar;
  readonly table: Table;
  readonly selector: Selector;
  readonly editor: Editor;
  readonly images: SheetImages;
  readonly resizers: { row: Resizer; column: Resizer };
  readonly scrollbars: { vertical: Scrollbar; horizontal: Scrollbar };
  readonly contextMenu: GridContextMenu;
  readonly sortFilter: SortFilter;
  readonly modalValidation: ModalValidation;
  readonly modalHyperlink: ModalHyperlink;
  readonly notice: Notice;
  #cancelFrame: (() => void) | undefined;

  constructor({ lifetime, actions, data, extraTools, onScrollbar }: SurfaceSetup) {
    this.lifetime = lifetime;
    this.data = data;
    const state = () => ({
      model: this.data,
      style: this.data.getSelectedCellStyle(),
      saveEnabled: this.saveEnabled,
    });
    const canvas = h("canvas", "table", { "aria-hidden": "true" });
    this.toolbar = new Toolbar(lifetime, actions, state, data.settings, extraTools);
    this.formulaBar = new FormulaBar(actions, () => this.takeFocus());
    this.table = new Table(canvas);
    this.selector = new Selector(actions);
    this.editor = new Editor(actions);
    this.images = new SheetImages(lifetime, actions);
    this.resizers = {
      row: new Resizer(lifetime, actions, "row"),
      column: new Resizer(lifetime, actions, "column"),
    };
    this.scrollbars = {
      vertical: new Scrollbar(true, (y) => onScrollbar({ y })),
      horizontal: new Scrollbar(false, (x) => onScrollbar({ x })),
    };
    this.contextMenu = new GridContextMenu(lifetime, actions, () => selectedLines(this.data) !== undefined);
    this.sortFilter = new SortFilter(lifetime, actions);
    this.modalValidation = new ModalValidation(actions);
    this.modalHyperlink = new ModalHyperlink(actions);
    this.notice = new Notice(lifetime);
    const layers = [this.images.el, this.selector.el, this.selector.input, this.editor.el, this.headerDrop];
    this.overlay = h("div", "overlay", { tabindex: -1 }, ...layers);
    const others = [
      ...Object.values(this.resizers),
      ...Object.values(this.scrollbars),
      this.notice,
      this.contextMenu,
      this.sortFilter.popup,
      this.modalValidation.modal,
      this.modalHyperlink.modal,
    ];
    this.el = h("div", "sheet", {}, canvas, this.overlay, ...others.map(({ el }) => el));
  }

  /**
   * To be called only after the user has pressed a mouse button or a key in the grid. Otherwise the grid would steal
   * the keyboard focus from another part of the page.
   */
  takeFocus(): void {
    (this.data.settings.autoFocus ? this.selector.input : this.overlay).focus({ preventScroll: true });
  }

  dropClipboard(): void {
    this.data.clipboard = undefined;
    this.refresh();
  }

  /** Converts a mouse event's position in the window to view coordinates. */
  pointOf({ clientX, clientY }: MouseEvent): Point {
    const { left, top } = this.overlay.getBoundingClientRect();
    return { x: clientX - left, y: clientY - top };
  }

  /** To be called when the size of the grid may have changed or another sheet is shown. */
  reset(): void {
    this.data.viewport.measure();
    const { rows, cols } = this.data.layout;
    place(this.el, { width: cols.length, height: rows.length });
    this.table.forgetTheme();
    for (const bar of Object.values(this.scrollbars)) bar.refit();
    this.refresh();
    this.toolbar.resize(cols.length);
    this.draw();
  }

  /** To be called after the sheet or its selection has changed. */
  refresh(): void {
    mendSelection(this.data);
    this.toolbar.reset();
    this.formulaBar.update(this.data, this.editor.cell ?? this.data.activeCell);
    this.invalidate();
  }

  /** Redraws the sheet in the next frame. Any number of calls before that cause only one redraw. */
  invalidate(): void {
    this.#cancelFrame ??= this.lifetime.nextFrame(() => this.draw());
  }

  draw(): void {
    this.#cancelFrame?.();
    this.#cancelFrame = undefined;
    const { data, picking } = this;
    const { layout } = data;
    if (!this.table.render(data)) this.invalidate();
    this.images.update(data.content.images, layout);
    const isCovered = this.editor.cell || this.images.hasSelection;
    this.selector.update(data, layout, picking ? "picking" : isCovered ? "nothing" : "selection");
    this.editor.update(data, layout, this.table.theme, picking);
    this.scrollbars.vertical.follow(layout.rows);
    this.scrollbars.horizontal.follow(layout.cols);
  }
}
