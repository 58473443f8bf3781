import type { CursorPage, PageRequest } from "../../../shared/leads/paging.ts";
import type { CachedStatementDatabase } from "./CachedStatementDatabase.ts";
import { allOf, type Condition, condition } from "./sql.ts";
import { clampedInteger, nullableNumber, parseJsonRecord } from "./values.ts";

/** Where a row stands in a list. Lists are sorted by time, then by row id, both with the highest first. */
export interface Position {
  updatedAt: number;
  id: number;
}

export function encodeCursor(updatedAt: number, id: number): string {
  return Buffer.from(JSON.stringify({ updatedAt, id })).toString("base64url");
}

export function decodeCursor(cursor: string | undefined): Position | undefined {
  const record = parseJsonRecord(Buffer.from(cursor ?? "", "base64url").toString());
  const [updatedAt, id] = [nullableNumber(record.updatedAt), nullableNumber(record.id)];
  return updatedAt === null || id === null ? undefined : { updatedAt, id };
}

export interface List {
  /** One table with its alias. `time` is the column by which the list is sorted. */
  from: string;
  time: string;
  where: Condition;
  defaultLimit: number;
  /** Set when `where` is slow. The page and the total then come from one query, so that it is evaluated only once. */
  isCostly?: boolean;
}

/** First finds the ids of the page's rows, so that the slow `readItem` runs only for those. */
export function readPage<Item>(
  db: CachedStatementDatabase,
  list: List,
  { limit, cursor }: PageRequest,
  readItem: (rowId: number) => Item,
): CursorPage<Item> {
  const size = clampedInteger(limit, 10, 100, list.defaultLimit);
  const choose = list.isCostly ? chooseInOnePass : chooseAndCount;
  // Asks for one row more than the page holds, to see whether another page follows.
  const { positions, total } = choose(db, list, decodeCursor(cursor), size + 1);
  const last = positions.length > size ? positions[size - 1] : undefined;
  return {
    items: positions.slice(0, size).map(({ id }) => readItem(id)),
    nextCursor: last ? encodeCursor(last.updatedAt, last.id) : null,
    total,
  };
}

function chooseAndCount(db: CachedStatementDatabase, list: List, start: Position | undefined, count: number) {
  const { from, time, where } = list;
  const rest = allOf([where, after(time, start)]);
  const positions = db.all<Position>(
    `SELECT ${time} AS updatedAt, id FROM ${from} WHERE ${rest.sql} ORDER BY ${time} DESC, id DESC LIMIT ?`,
    ...rest.values,
    count,
  );
  if (!start && positions.length < count) return { positions, total: positions.length };
  return { positions, total: db.count(`${from} WHERE ${where.sql}`, ...where.values) };
}

function chooseInOnePass(
  db: CachedStatementDatabase,
  list: List,
  start: Position | undefined,
  count: number,
) {
  const { from, time, where } = list;
  const rest = after("updatedAt", start);
  const { page, total } = db.one<{ page: string; total: number }>(
    `WITH found AS MATERIALIZED (SELECT ${time} AS updatedAt, id FROM ${from} WHERE ${where.sql})
     SELECT (SELECT count(*) FROM found) AS total,
            json_group_array(json_object('updatedAt', updatedAt, 'id', id) ORDER BY updatedAt DESC, id DESC) AS page
     FROM (SELECT * FROM found WHERE ${rest.sql} ORDER BY updatedAt DESC, id DESC LIMIT ?)`,
    ...where.values,
    ...rest.values,
    count,
  );
  return { positions: JSON.parse(page) as Position[], total };
}

function after(time: string, start: Position | undefined): Condition {
  return start ? condition(`(${time}, id) < (?, ?)`, start.updatedAt, start.id) : condition("true");
}
