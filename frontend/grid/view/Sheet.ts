import type { Actions } from "../actions.ts";
import type { ExtraTools } from "../chrome/Toolbar.ts";
import type { Lifetime } from "../dom/Lifetime.ts";
import type { GridEventName, GridHandler } from "../events.ts";
import type { CellPlace, SheetModel } from "../model/SheetModel.ts";
import { CellEditing } from "./CellEditing.ts";
import { allowsAction, applyAction, type ViewParts } from "./commands.ts";
import { bindKeys } from "./keys.ts";
import { bindPointer } from "./pointer.ts";
import { Selecting } from "./Selecting.ts";
import { Surface } from "./Surface.ts";
import { bindScrolling, scrollTo } from "./scrolling.ts";

/** The visible body of a grid. It shows one sheet at a time, and connects pointer, keys and controls to it. */
export class Sheet {
  readonly surface: Surface;
  readonly #parts: ViewParts;
  readonly #actions: Actions;

  constructor(target: HTMLElement, lifetime: Lifetime, data: SheetModel, extraTools: ExtraTools | undefined) {
    const actions: Actions = {
      report: (action) => applyAction(this.#parts, action),
      allows: (action) => allowsAction(surface.data, surface.events, action),
    };
    const surface: Surface = new Surface({
      lifetime,
      actions,
      data,
      extraTools,
      onScrollbar: (offset) => scrollTo(surface, offset),
    });
    this.surface = surface;
    this.#actions = actions;
    this.#parts = { surface, selecting: new Selecting(surface), editing: new CellEditing(surface) };
    target.append(surface.toolbar.el, surface.formulaBar.el, surface.el);
    bindPointer(this.#parts, actions);
    bindKeys(this.#parts, actions);
    bindScrolling(surface);
    lifetime.listen("resize", () => surface.reset());
  }

  on<Name extends GridEventName>(name: Name, handler: GridHandler<Name>): void {
    this.surface.events.on(name, handler);
    this.surface.toolbar.reset();
  }

  /** Fires the `change` event: for the content of the given sheet or, without one, for several sheets or their list. */
  announceChange(model?: SheetModel): void {
    const { surface } = this;
    if (!surface.saveEnabled) this.setSaveEnabled(true);
    // Making the record of a large sheet takes some milliseconds, so it is done only if somebody listens.
    if (model && surface.events.has("change")) surface.events.fire("change", model.getData());
    else surface.events.fire("change");
  }

  setSaveEnabled(enabled: boolean): void {
    this.surface.saveEnabled = enabled;
    this.surface.toolbar.reset();
  }

  /** Commits what is being typed into the sheet that is shown. */
  finishEdit(): void {
    this.#parts.editing.finish();
  }

  resetData(data: SheetModel): void {
    const { surface } = this;
    this.finishEdit();
    surface.contextMenu.hide();
    surface.sortFilter.popup.hide();
    surface.images.clearSelection();
    if (data !== surface.data) surface.saveEnabled = false;
    surface.data = data;
    surface.reset();
  }

  scrollToCell(cell: CellPlace): void {
    this.#actions.report({ type: "go-to", cell });
  }
}
