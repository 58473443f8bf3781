import type { UnreadableWorkbook } from "../../../../shared/workbook/OfficePackage.ts";

export type Rows = Record<string, unknown>;

export interface Call<Task extends string> {
  call: number;
  task: Task;
  input: unknown;
}

/** What the worker sends back for a call: portions of rows first, the result or the failure last. */
export type Answer = { call: number } & (
  | { table: number; rows: Rows }
  | { result: unknown }
  | { failure: { text: string; reason?: UnreadableWorkbook["reason"] } }
);
