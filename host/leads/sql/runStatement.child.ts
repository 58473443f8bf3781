// Runs one statement of the agent. A query must start quickly, so what only writes or exports need is read late.
import { DatabaseSync, type SQLInputValue, type SQLOutputValue } from "node:sqlite";
import { answerAside } from "../../../runtime/aside/runAside.ts";
import type { WrittenRow } from "../views/enableViewWrites.ts";
import { judgeStatement } from "./judgeStatement.ts";
import type { Verdict } from "./LeadSqliteAccessPolicy.ts";
import type { SqlParameters } from "./LeadSqliteCommandParser.ts";

const PREVIEW_LIMIT = 500;
/** Of the rows that a write has reached. */
const MOST_TOLD = 50;
const EXPORT_LIMIT = 100_000;
/** Of one value, and of all that the host is sent for the model. */
const MAX_BYTES = 16 * 2 ** 20;

export interface StatementOrder {
  databasePath: string;
  busyTimeoutMs: number;
  verdict: Verdict;
  params: SqlParameters;
  asCsv: boolean;
}

const NO_REMINDER =
  "next_followup_at 只在客户管理页上显示，到时不会提醒用户；他要提醒，就用 manage_scheduled_task 安排";

export interface Written {
  rowCount: number;
  rows: WrittenRow[];
  note?: string;
}

export interface CsvExport {
  csv: Uint8Array;
  rowCount: number;
}

answerAside(async (order: StatementOrder) => {
  const { verdict } = order;
  if (verdict.kind === "mutation") return write(order, verdict.target);
  using file = new DatabaseSync(order.databasePath, { readOnly: true, timeout: order.busyTimeoutMs });
  file.exec("PRAGMA query_only = ON");
  // The LIMIT spares SQLite work. A statement can comment it away, so the rows are counted as they are read too.
  const sql = `SELECT * FROM (${verdict.sql}\n) AS tavo_query LIMIT ${(order.asCsv ? EXPORT_LIMIT : PREVIEW_LIMIT) + 1}`;
  judgeStatement(file, sql);
  const statement = prepare(file, sql);
  const columns = statement.columns().map(({ name }) => name);
  const rows = statement.iterate(bindingsOf(order.params)) as Iterable<unknown> as Iterable<SQLOutputValue[]>;
  return order.asCsv ? await toCsv(columns, rows) : preview(columns, rows);
});

async function write({ databasePath, verdict, params }: StatementOrder, target: string): Promise<Written> {
  const [{ openLeadConnection }, { enableViewWrites }] = await Promise.all([
    import("../database/CachedStatementDatabase.ts"),
    import("../views/enableViewWrites.ts"),
  ]);
  const db = openLeadConnection(databasePath);
  using file = db.raw();
  judgeStatement(file, verdict.sql, target);
  const { rows, check } = enableViewWrites(db);
  db.transaction(() => {
    prepare(file, verdict.sql).all(bindingsOf(params));
    check();
    if (rows.length === 0) throw new Error("没有符合条件的记录，什么也没有写入。请先用 SELECT 核对条件");
    if (/^UPDATE/i.test(verdict.sql)) checkNamed(rows, verdict.sql, params);
  });
  const note = /\bnext_followup_at\b/i.test(verdict.sql) && { note: NO_REMINDER };
  return { rowCount: rows.length, rows: rows.slice(0, MOST_TOLD), ...note };
}

/** A condition that fits more companies than the agent thinks must not change them all. A batch stands for its companies. */
function checkNamed(rows: WrittenRow[], sql: string, params: SqlParameters): void {
  const companies = new Map(rows.flatMap((row) => (row.company_id ? [[row.company_id, row]] : [])));
  const given = [sql, ...Object.values(params)].join("\n");
  const isNamed = ({ name, company_name, value, ...ids }: WrittenRow) =>
    Object.values(ids).some((id) => given.includes(id));
  if (companies.size < 2 || /\bagent_lead_(selection|task)_companies\b/i.test(sql) || rows.every(isNamed))
    return;
  const found = [...companies.values()].slice(0, MOST_TOLD).map((row) => JSON.stringify(row));
  throw new Error(
    `这条 UPDATE 会修改 ${companies.size} 家公司，什么也没有写入。如果确实是它们，请在条件中写明各自的 company_id：\n${found.join("\n")}`,
  );
}

function prepare(file: DatabaseSync, sql: string) {
  file.limits.length = MAX_BYTES;
  return file.prepare(sql, {
    allowBareNamedParameters: false,
    allowUnknownNamedParameters: true,
    readBigInts: true,
    returnArrays: true,
  });
}

/** Under every prefix. A JavaScript number is bound as a real, and 5551234 would be stored as "5551234.0". */
function bindingsOf(params: SqlParameters): Record<string, SQLInputValue> {
  return Object.fromEntries(
    Object.entries(params).flatMap(([name, value]) =>
      [":", "$", "@"].map((prefix) => [
        prefix + name,
        Number.isSafeInteger(value) ? BigInt(value as number) : value,
      ]),
    ),
  );
}

/** Names come from strangers, and a spreadsheet runs a text that begins like a formula. A phone number is none. */
function withoutFormula(value: unknown): unknown {
  const isFormula =
    typeof value === "string" && /^[=+\-@\t\r＝＋－＠]/.test(value) && !/^\+[\d ]+$/.test(value);
  return isFormula ? `'${value}` : value;
}

function plainValue(value: SQLOutputValue) {
  if (typeof value !== "bigint") return value;
  return Number.isSafeInteger(Number(value)) ? Number(value) : String(value);
}

/** Of a column with a time, which nobody reads in milliseconds. */
function timeOf(value: unknown, column = ""): string | undefined {
  const isTime = /_at\b/i.test(column) && typeof value === "number" && value > 1e11;
  return isTime ? new Date(value).toLocaleString("sv") : undefined;
}

function preview(columns: string[], all: Iterable<SQLOutputValue[]>) {
  const rows: Record<string, unknown>[] = [];
  let size = 0;
  for (const values of all) {
    const cells = values.map((cell, index) => {
      const value = plainValue(cell);
      const time = timeOf(value, columns[index]);
      return [columns[index], time ? `${value} (${time})` : value];
    });
    const row = Object.fromEntries(cells);
    size += JSON.stringify(row).length;
    if (rows.length === PREVIEW_LIMIT || size > MAX_BYTES)
      return { rowCount: rows.length, truncated: true, rows };
    rows.push(row);
  }
  return { rowCount: rows.length, truncated: false, rows };
}

/** The host writes the file, so that a child that is killed leaves none. */
async function toCsv(columns: string[], all: Iterable<SQLOutputValue[]>): Promise<CsvExport> {
  const { stringify } = await import("csv-stringify/sync");
  const lines: unknown[][] = [columns];
  for (const values of all) {
    if (lines.length > EXPORT_LIMIT) throw new Error(`单次导出不能超过 ${EXPORT_LIMIT} 行`);
    const cells = values.map(plainValue).map((value, index) => timeOf(value, columns[index]) ?? value);
    lines.push(cells.map(withoutFormula));
  }
  if (lines.length === 1) throw new Error("查询没有返回可导出的数据");
  const text = stringify(lines, {
    bom: true,
    record_delimiter: "windows",
    eof: false,
    quoted_match: /[\r\n]/,
  });
  return { csv: Buffer.from(text), rowCount: lines.length - 1 };
}
