import { DatabaseSync, type SQLInputValue, type StatementSync } from "node:sqlite";

const CACHE_SIZE = 256;
export const BUSY_TIMEOUT_MS = 5000;

/** The values of a statement's `?`, or one record for its named parameters. */
type Bindings = SQLInputValue[] | [Record<string, SQLInputValue>];

/** A connection that prepares each statement text once. */
export class CachedStatementDatabase {
  readonly #connection: DatabaseSync;
  readonly #statements = new Map<string, StatementSync>();

  constructor(connection: DatabaseSync) {
    this.#connection = connection;
  }

  prepare(sql: string): StatementSync {
    let statement = this.#statements.get(sql);
    if (statement) return statement;
    statement = this.#connection.prepare(sql);
    if (this.#statements.size >= CACHE_SIZE) {
      const [earliest] = this.#statements.keys();
      this.#statements.delete(earliest as string);
    }
    this.#statements.set(sql, statement);
    return statement;
  }

  get<Row>(sql: string, ...bindings: Bindings): Row | undefined {
    return this.prepare(sql).get(...(bindings as SQLInputValue[])) as Row | undefined;
  }

  /** For a statement that always gives a row, such as a count or an INSERT with RETURNING. */
  one<Row>(sql: string, ...bindings: Bindings): Row {
    return this.get(sql, ...bindings) as Row;
  }

  all<Row>(sql: string, ...bindings: Bindings): Row[] {
    return this.prepare(sql).all(...(bindings as SQLInputValue[])) as Row[];
  }

  /** The first column of every row. */
  column<Value>(sql: string, ...bindings: Bindings): Value[] {
    return this.all<object>(sql, ...bindings).map((row) => Object.values(row)[0]);
  }

  /** `source` is what follows FROM. */
  count(source: string, ...bindings: Bindings): number {
    return this.one<{ count: number }>(`SELECT count(*) AS count FROM ${source}`, ...bindings).count;
  }

  /** Gives the number of rows changed. */
  run(sql: string, ...bindings: Bindings): number {
    return Number(this.prepare(sql).run(...(bindings as SQLInputValue[])).changes);
  }

  /** Adds a row with these columns and gives its row id. */
  insert(table: string, row: Record<string, SQLInputValue>): number {
    return Number(this.prepare(insertInto(table, row)).run(...Object.values(row)).lastInsertRowid);
  }

  /** Adds a row with these columns. `onConflict` is the SQL that follows ON CONFLICT. */
  upsert(table: string, row: Record<string, SQLInputValue>, onConflict: string): void {
    this.run(`${insertInto(table, row)} ON CONFLICT ${onConflict}`, ...Object.values(row));
  }

  /** Sets these columns of the row with that id. */
  update(table: string, id: number, row: Record<string, SQLInputValue>): void {
    const assignments = Object.keys(row).map((column) => `${column} = ?`);
    this.run(`UPDATE ${table} SET ${assignments.join(", ")} WHERE id = ?`, ...Object.values(row), id);
  }

  exec(sql: string): void {
    this.#connection.exec(sql);
  }

  /** Takes the write lock first: a later wait for another writer could fail half-way. Transactions cannot be nested. */
  transaction<Result>(work: () => Result): Result {
    this.exec("BEGIN IMMEDIATE");
    try {
      const result = work();
      this.exec("COMMIT");
      return result;
    } catch (error) {
      // When the disk is full, SQLite has already rolled back by itself. A second rollback would throw an error of its
      // own and hide the cause.
      if (this.#connection.isTransaction) this.exec("ROLLBACK");
      throw error;
    }
  }

  clearStatements(): void {
    this.#statements.clear();
  }

  raw(): DatabaseSync {
    return this.#connection;
  }

  close(): void {
    this.#connection.close();
  }
}

function insertInto(table: string, row: object): string {
  const columns = Object.keys(row);
  return `INSERT INTO ${table} (${columns.join(", ")}) VALUES (${"?, ".repeat(columns.length - 1)}?)`;
}

/** A connection for reading and writing; the file is made when it is missing. */
export function openLeadConnection(path: string): CachedStatementDatabase {
  // The time-out has to be set here: the change of the journal mode below already waits for a lock.
  const connection = new DatabaseSync(path, { timeout: BUSY_TIMEOUT_MS });
  try {
    connection.exec(`
      PRAGMA journal_mode = WAL;
      PRAGMA synchronous = NORMAL;
      PRAGMA foreign_keys = ON;
      PRAGMA temp_store = MEMORY;
      PRAGMA cache_size = -32000;
    `);
  } catch (error) {
    connection.close();
    throw error;
  }
  return new CachedStatementDatabase(connection);
}
