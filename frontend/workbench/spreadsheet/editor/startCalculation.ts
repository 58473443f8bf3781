import { withoutCells } from "./cellTables.ts";
import type { Snapshot } from "./toEditorSnapshot.ts";

/** The message with which the editor gives a workbook to the worker that computes its formulas. */
export interface NewWorkbook {
  method: "createInstance";
  args: [{ snapshot: Snapshot }];
}

export function isNewWorkbook(message: unknown): message is NewWorkbook {
  return (message as Partial<NewWorkbook>).method === "createInstance";
}

/**
 * Starts the worker that computes the formulas. It gets the cells through `cells`, straight from the worker that has
 * read them. The editor would copy all cells at once, and freeze the page meanwhile.
 */
export function startCalculation(cells: MessagePort): Worker {
  const worker = new Worker(new URL("./calculationWorker.ts", import.meta.url), { type: "module" });
  const post = worker.postMessage.bind(worker);
  post(cells, [cells]);
  worker.postMessage = (message: unknown) => {
    if (!isNewWorkbook(message)) return post(message);
    const [workbook] = message.args;
    post({ ...message, args: [{ ...workbook, snapshot: withoutCells(workbook.snapshot) }] });
  };
  return worker;
}
