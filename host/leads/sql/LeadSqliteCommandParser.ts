import { isRecord } from "../../../shared/isRecord.ts";
import { parseJson } from "../database/values.ts";

export type SqlParameters = Record<string, string | number | null>;

export interface LeadSqliteCommand {
  sql: string;
  params?: SqlParameters;
  /** The CSV file to export a query's rows to. */
  output?: string;
}

/** Reads a command such as `tavo-sqlite {"sql": …}`, whatever a shell has done to its quotes. */
export class LeadSqliteCommandParser {
  parse(command: string): LeadSqliteCommand {
    const payload = readPayload(command.replace(/^\s*tavo-sqlite/i, "").trim());
    if (!payload) throw new Error('tavo-sqlite 参数必须是 JSON，例如 tavo-sqlite {"sql":"SELECT ..."}');
    const { sql, params, output } = payload;
    return {
      sql: typeof sql === "string" ? sql.trim() : "",
      ...(params !== undefined && { params: checkedParameters(params) }),
      ...(typeof output === "string" && { output: output.trim() }),
    };
  }
}

function readPayload(text: string): Record<string, unknown> | undefined {
  const readings = [
    text,
    text.replace(/^'(.*)'$/s, "$1"),
    `"${text.replaceAll("\r", "\\r").replaceAll("\n", "\\n")}"`,
    text.replaceAll('`"', '"'),
  ];
  const unwrap = (value: unknown) => (typeof value === "string" ? parseJson(value) : value);
  return readings.map((reading) => unwrap(unwrap(parseJson(reading)))).find(isRecord);
}

function checkedParameters(params: unknown): SqlParameters {
  if (!isRecord(params)) throw new Error("params 必须是键值对象");
  for (const [name, value] of Object.entries(params)) {
    if (!/^[A-Za-z_]\w*$/.test(name)) throw new Error(`无效参数名：${name}`);
    if (value !== null && typeof value !== "string" && typeof value !== "number") {
      throw new Error(`参数 ${name} 只支持字符串、数字或 null`);
    }
  }
  return params as SqlParameters;
}
