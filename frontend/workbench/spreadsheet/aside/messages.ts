import type { UnreadableWorkbook } from "../../../../shared/workbook/OfficePackage.ts";

export type Rows = Record<string, unknown>;

export interface Call<Task extends string> {
  call: number;
  task: Task;
  input: unknown;
}

/** Portions of rows come first, the result or the failure last. */
export type Answer = { call: number } & (
  | { table: number; rows: Rows }
  | { result: unknown }
  | { failure: { text: string; reason?: UnreadableWorkbook["reason"] } }
);
