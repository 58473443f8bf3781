import { productToolName } from "../../../shared/toolNames.ts";
import { toolLeafName } from "./toolNames.ts";

export type ToolInput = Readonly<Record<string, unknown>> | undefined;

/** Which fields tell what a call is about, the best ones first. */
const SUMMARY_FIELDS: ReadonlyMap<string, readonly string[]> = new Map(
  Object.entries({
    run_command: ["command", "cmd", "script"],
    read_text_file: ["path"],
    write_text_file: ["path"],
    list_dir: ["path"],
    search_files: ["pattern", "query", "path"],
    web_fetch: ["url"],
    http_fetch: ["url"],
    mcp: ["tool", "describe", "search", "connect"],
    generate_image: ["prompt"],
    present: ["files"],
    system_notify: ["message"],
    manage_scheduled_task: ["name", "task_name", "taskName", "task_id", "taskId"],
    tavo_search_pro: ["query", "q", "keyword", "keywords", "searchQuery", "text"],
    search_pro: ["query", "q", "keyword", "keywords", "searchQuery", "text"],
    tavo_sns_search: ["query", "keyword", "keywords", "platform"],
    contact_by_company: ["company", "companyName", "name", "domain", "website", "url"],
    query_hs_product: ["hsCode", "hs_code", "keyword", "product", "query"],
    query_trade_intelligence: ["productdesc", "importer", "importercountrytag", "salescountrytag", "year"],
    query_importer: ["importer", "importercountrytag", "StartDate", "EndDate"],
    query_exporter: ["exporter", "salescountrytag", "StartDate", "EndDate"],
    query_recent_trade: ["importercountrytag"],
    query_shipping: ["Product_Desc", "HS_Code", "Importer", "Exporter", "RecordType"],
  }),
);

const FALLBACK_FIELDS = [
  ...["query", "q", "keyword", "keywords", "productdesc", "hs_code_product", "company", "companyName"],
  ...["importer", "exporter", "importercountrytag", "salescountrytag", "origincountrytag"],
  ...["url", "path", "file", "name", "task"],
];

/** One line of at most `max` characters. */
export function compactOneLine(value: unknown, max = 180): string {
  const line = textOfValue(value)
    .replace(/\s+/g, " ")
    .replace(/^["']|["']$/g, "")
    .trim();
  return line.length > max ? `${line.slice(0, max - 1)}…` : line;
}

function textOfValue(value: unknown): string {
  if (value === undefined || value === null) return "";
  if (typeof value === "string") return value;
  // Of a file that is described, its path says enough.
  if (!Array.isArray(value)) return textOfValue(Object(value).path) || JSON.stringify(value);
  return value
    .map((item) => compactOneLine(item, 80))
    .filter(Boolean)
    .join(", ");
}

/** The first of the fields that holds anything. */
export function pickFirstText(input: ToolInput, keys: readonly string[]): string {
  for (const key of keys) {
    const text = compactOneLine(input?.[key]);
    if (text) return text;
  }
  return "";
}

/** What a call is about, in one line; empty when its input does not say. */
export function toolOneLineSummary(name: string, input: ToolInput): string {
  const fields = SUMMARY_FIELDS.get(productToolName(toolLeafName(name, "").toLowerCase())) ?? FALLBACK_FIELDS;
  const text = pickFirstText(input, fields);
  if (text) return text;
  return Object.entries(input ?? {})
    .filter(([key]) => key.toLowerCase() !== "action")
    .slice(0, 2)
    .map(([key, value]) => `${key}=${compactOneLine(value, 40)}`)
    .join(" ");
}
