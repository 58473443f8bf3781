import type { CellRange } from "./cells/CellRange.ts";
import type { Cell, GridSheetData, Hyperlink, RowTable } from "./sheetRecord.ts";

/** The events that the grid fires for the page that embeds it, with their arguments. */
export interface GridEvents {
  /** Carries the record if one sheet has changed, but not after a replacement or a change of the list of sheets. */
  change: [record?: GridSheetData];
  /** An index is -1 when a whole row or column is selected by its header. */
  "cell-selected": [cell: Cell | undefined, ri: number, ci: number];
  "cells-selected": [cell: Cell | undefined, range: CellRange];
  "cell-edited": [text: string, ri: number, ci: number];
  "validation-error": [message: string];
  "protected-cell-dblclick": [];
  "pasted-clipboard": [rows: RowTable];
  "open-link": [link: Hyperlink];
  "open-external-link": [address: string];
  save: [];
  "save-as": [];
  "edit-externally": [];
  find: [];
}

export type GridEventName = keyof GridEvents;
export type GridHandler<Name extends GridEventName> = (...args: GridEvents[Name]) => void;

export class Emitter {
  #handlers: { [Name in GridEventName]?: GridHandler<Name>[] } = {};

  on<Name extends GridEventName>(name: Name, handler: GridHandler<Name>): void {
    this.#handlers = { ...this.#handlers, [name]: [...(this.#handlers[name] ?? []), handler] };
  }

  has(name: GridEventName): boolean {
    return name in this.#handlers;
  }

  fire<Name extends GridEventName>(name: Name, ...args: GridEvents[Name]): void {
    for (const handler of this.#handlers[name] ?? []) handler(...args);
  }

  clear(): void {
    this.#handlers = {};
  }
}
