import { constants, DatabaseSync } from "node:sqlite";

const { SQLITE_OK, SQLITE_DENY, SQLITE_READ, SQLITE_INSERT, SQLITE_UPDATE } = constants;
const HARMLESS = [constants.SQLITE_SELECT, constants.SQLITE_FUNCTION, constants.SQLITE_RECURSIVE];
const SQLITE_OWN_TABLE = /^(sqlite_|pragma_(?!table_info$)|dbstat$)/i;

/**
 * Throws unless the statement uses only the agent's views, and writes only to `target`. To find out, it is prepared on
 * an empty database in memory, where each view is a plain table. Nothing else exists there, not even the function that
 * the views' triggers call. An authorizer on the real file could not tell a view from a WITH clause of the same name.
 */
export function judgeStatement(file: DatabaseSync, sql: string, target?: string): void {
  using standIn = new DatabaseSync(":memory:");
  const views = file.prepare(
    `SELECT 'CREATE TABLE ' || v.name || ' (' || group_concat(c.name) || ')' AS definition
     FROM sqlite_schema v, pragma_table_info(v.name) c WHERE v.type = 'view' AND v.name GLOB 'agent_lead_*' GROUP BY v.name`,
  );
  for (const { definition } of views.all()) standIn.exec(String(definition));

  let refusedTable: string | undefined;
  standIn.setAuthorizer((action, table) => {
    if (action === SQLITE_READ) {
      if (!SQLITE_OWN_TABLE.test(table ?? "")) return SQLITE_OK;
      refusedTable ??= table?.toLowerCase();
      return SQLITE_DENY;
    }
    const writesTarget = (action === SQLITE_INSERT || action === SQLITE_UPDATE) && table === target;
    return writesTarget || HARMLESS.includes(action) ? SQLITE_OK : SQLITE_DENY;
  });
  try {
    standIn.prepare(sql);
  } catch (error) {
    const missing = /^no such table: (?:\w+\.)?(.+)/.exec((error as Error).message)?.[1]?.toLowerCase() ?? "";
    const isInFile = file
      .prepare("SELECT 1 FROM sqlite_schema WHERE type = 'table' AND lower(name) = ?")
      .get(missing);
    const table = isInFile ? missing : refusedTable;
    throw table ? new Error(`禁止直接访问物理表 ${table}；请使用 agent_lead_* 语义视图`) : error;
  }
}
