import { productToolName } from "../../../shared/toolNames.ts";
import { toolLeafName } from "./toolNames.ts";

export type ToolInput = Readonly<Record<string, unknown>> | undefined;

export const BUYER_SEARCH_FIELDS = [
  ...["query", "q", "keyword", "keywords", "searchQuery", "text"],
  ...["ProductName", "CompanyName", "CountryTag"],
];

/** For each tool, the fields of its input that say what a call is about. The best one comes first. */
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
    send_channel_message: ["message"],
    clipboard_write: ["text"],
    memory_add: ["content"],
    memory_replace: ["content"],
    memory_remove: ["old_text"],
    wiki_capture: ["title"],
    wiki_write: ["title"],
    wiki_rename: ["new_title"],
    email_account_prepare: ["email"],
    email_search: ["subject", "text", "from", "to"],
    email_download_attachments: ["filename"],
    email_send: ["subject", "to"],
    jov_mail_send: ["subject", "email"],
    manage_scheduled_task: ["name", "task_name", "taskName", "task_id", "taskId"],
    tavo_search_pro: BUYER_SEARCH_FIELDS,
    search_pro: BUYER_SEARCH_FIELDS,
    tavo_sns_search: ["query", "keyword", "keywords", "platform"],
    contact_by_company: ["company", "companyName", "name", "domain", "website", "url"],
    contact_by_domain: ["domain"],
    contact_by_domains: ["domains"],
    contact_by_linkedin: ["universalName"],
    extract_contacts: ["urls"],
    sns_domain_query: ["domain"],
    query_hs_product: ["hsCode", "hs_code", "hs_code_product", "keyword", "product", "query"],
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
  // An object that describes a file is shown as its path.
  if (!Array.isArray(value)) return textOfValue(Object(value).path) || JSON.stringify(value);
  return value
    .map((item) => compactOneLine(item, 80))
    .filter(Boolean)
    .join(", ");
}

/** The text of the first field in `keys` that is not empty. */
export function pickFirstText(input: ToolInput, keys: readonly string[]): string {
  for (const key of keys) {
    const text = compactOneLine(input?.[key]);
    if (text) return text;
  }
  return "";
}

/** What a call is about, from the input field that says it best. Empty if none does. */
export function toolSubject(name: string, input: ToolInput): string {
  const fields = SUMMARY_FIELDS.get(productToolName(toolLeafName(name, "").toLowerCase())) ?? FALLBACK_FIELDS;
  return pickFirstText(input, fields);
}

/** What a call is about, in one line. If no known field says it, the first two fields of the input are listed. */
export function toolOneLineSummary(name: string, input: ToolInput): string {
  const subject = toolSubject(name, input);
  if (subject) return subject;
  return Object.entries(input ?? {})
    .filter(([key]) => key.toLowerCase() !== "action")
    .slice(0, 2)
    .map(([key, value]) => `${key}=${compactOneLine(value, 40)}`)
    .join(" ");
}
