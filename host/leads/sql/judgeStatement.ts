import { constants, DatabaseSync } from "node:sqlite";

const { SQLITE_OK, SQLITE_DENY, SQLITE_READ, SQLITE_INSERT, SQLITE_UPDATE } = constants;
const HARMLESS = [constants.SQLITE_SELECT, constants.SQLITE_FUNCTION, constants.SQLITE_RECURSIVE];
const SQLITE_OWN_TABLE = /^(sqlite_|pragma_(?!table_info$)|dbstat$)/i;

/**
 * Fails unless the statement names only the agent's views, and writes only to `target`. It is prepared on an empty
 * database that has a plain table in the place of each view and nothing else, not even the function that the views'
 * triggers call. An authorizer on the real file cannot tell a view from a WITH clause of the same name.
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
