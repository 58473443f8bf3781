import type { CellRange } from "./cells/CellRange.ts";
import type { Cell, GridSheetData, Hyperlink, RowTable } from "./sheetRecord.ts";

/** What the grid tells its host, with each event's arguments. */
export interface GridEvents {
  /** With the record when one sheet has changed, without it when the list of sheets has. */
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
