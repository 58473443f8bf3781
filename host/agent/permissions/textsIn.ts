import { isRecord } from "../../../shared/isRecord.ts";

/** What a message or call says. Many results are JSON, in which a line break is written with a letter. */
export function textsIn(value: unknown): string {
  if (typeof value === "string") return value.replace(/\\[nrt]/g, "\n");
  if (Array.isArray(value)) return value.map(textsIn).join("\n");
  return isRecord(value) && value.type !== "image" ? textsIn(Object.values(value)) : "";
}
