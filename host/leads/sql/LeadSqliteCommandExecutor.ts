import { mkdir, writeFile } from "node:fs/promises";
import { dirname, extname, resolve } from "node:path";
import { runAside } from "../../../runtime/aside/runAside.ts";
import { unlessAborted } from "../../../shared/unlessAborted.ts";
import { realPath } from "../../files/secretPaths.ts";
import { isInside } from "../../storage/isInside.ts";
import { BUSY_TIMEOUT_MS } from "../database/CachedStatementDatabase.ts";
import type { LeadAccess } from "../LeadAccess.ts";
import { withTimeLimit } from "../withTimeLimit.ts";
import { LeadSqliteAccessPolicy, requireValues } from "./LeadSqliteAccessPolicy.ts";
import { LeadSqliteCommandParser } from "./LeadSqliteCommandParser.ts";
import type { CsvExport, StatementOrder } from "./runStatement.child.ts";

const CHILD = new URL("./runStatement.child.ts", import.meta.url);

interface ExecutionContext {
  conversationId: string;
  /**
   * The folders into which a CSV file may be exported. A function, because finding the user's folders is slow on
   * Windows, and only exports need them.
   */
  allowedOutputRoots(): Promise<string[]>;
  signal: AbortSignal;
}

/**
 * Runs the agent's SQL. Each statement gets a process of its own that can be killed, because it may never end, and
 * SQLite cannot be stopped.
 */
export class LeadSqliteCommandExecutor {
  readonly #leads: LeadAccess;
  readonly #limits: { statementMs: number; exportMs: number };

  constructor(leads: LeadAccess, limits = { statementMs: 10_000, exportMs: 60_000 }) {
    this.#leads = leads;
    this.#limits = limits;
  }

  async execute(
    command: string,
    { conversationId, allowedOutputRoots, signal }: ExecutionContext,
  ): Promise<unknown> {
    const { sql, params, output } = new LeadSqliteCommandParser().parse(command);
    const verdict = new LeadSqliteAccessPolicy().parse(sql);
    const order: StatementOrder = {
      databasePath: this.#leads.databasePath,
      busyTimeoutMs: BUSY_TIMEOUT_MS,
      verdict,
      params: { ...params, conversationId },
      asCsv: Boolean(output),
    };
    requireValues(verdict, order.params);
    const run = <Answer>(limitMs: number) =>
      withTimeLimit("SQL 执行超时", limitMs, signal, (limited) =>
        runAside<Answer>(CHILD, order, { signal: limited, inProcess: true }),
      );
    const { statementMs, exportMs } = this.#limits;

    if (verdict.kind === "mutation") {
      if (output) throw new Error("写操作不能同时导出 CSV");
      // If the user stops the agent, this ends at once, even while earlier writes are still running.
      signal.throwIfAborted();
      const rowCount = await unlessAborted(
        signal,
        this.#leads.write(() => run<number>(statementMs)),
      );
      const { operation, target } = verdict;
      return { executed: true, committed: true, operation, target, rowCount };
    }
    if (!output) return run(statementMs);
    const filePath = await checkedExportPath(output, await allowedOutputRoots());
    const { csv, rowCount } = await run<CsvExport>(exportMs);
    await mkdir(dirname(filePath), { recursive: true });
    await writeFile(filePath, csv, { flag: "wx" });
    return { filePath, rowCount, format: "csv" };
  }
}

/** Checks the real paths, because a link inside an allowed folder may lead out of it. */
async function checkedExportPath(output: string, roots: string[]): Promise<string> {
  const path = resolve(output);
  if (extname(path).toLowerCase() !== ".csv") throw new Error("内置数据库命令仅直接导出 CSV");
  const [file, folders] = await Promise.all([realPath(path), Promise.all(roots.map(realPath))]);
  if (!folders.some((folder) => isInside(folder, file)))
    throw new Error("导出文件必须位于当前工作区、下载、桌面或文档目录");
  return path;
}
