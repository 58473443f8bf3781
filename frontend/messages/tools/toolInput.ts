import { tellingFields } from "./toolFaces.ts";
import { toolLeafName } from "./toolNames.ts";

export type ToolInput = Readonly<Record<string, unknown>> | undefined;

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

/** What a call is about, as the field says that tells it best; empty where none does. */
export function toolSubject(name: string, input: ToolInput): string {
  const fields = tellingFields(toolLeafName(name, "").toLowerCase()) ?? FALLBACK_FIELDS;
  return pickFirstText(input, fields);
}

/** What a call is about, in one line; empty when its input does not say. */
export function toolOneLineSummary(name: string, input: ToolInput): string {
  const subject = toolSubject(name, input);
  if (subject) return subject;
  return Object.entries(input ?? {})
    .filter(([key]) => key.toLowerCase() !== "action")
    .slice(0, 2)
    .map(([key, value]) => `${key}=${compactOneLine(value, 40)}`)
    .join(" ");
}
