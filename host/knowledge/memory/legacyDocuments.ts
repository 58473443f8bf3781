import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { parse } from "yaml";
import { recordOf } from "../../../shared/looseValues.ts";

/** A file of the older memory, which kept each entry in a file of its own. */
export interface LegacyMemoryDocument {
  filename: string;
  body: string;
  type?: unknown;
  source?: unknown;
  digest: string;
}

export type Disposition = "imported" | "review" | "skipped";

const DAILY_LOG = /^\d{4}-\d{2}-\d{2}\.md$/i;
const BOUND_TO_ITS_TIME = /任务内容：|当前执行环境|当前项目|本机安装/;

export async function readLegacyDocuments(folder: string): Promise<LegacyMemoryDocument[]> {
  const found = existsSync(folder) ? await readdir(folder, { withFileTypes: true }) : [];
  const names = found.flatMap((file) =>
    file.isFile() && /\.md$/i.test(file.name) && file.name !== "MEMORY.md" ? file.name : [],
  );
  const documents: LegacyMemoryDocument[] = [];
  for (const filename of names.sort((a, b) => a.localeCompare(b))) {
    const text = await readFile(join(folder, filename), "utf8");
    const digest = createHash("sha256").update(text).digest("hex").slice(0, 16);
    documents.push({ filename, digest, ...parseDocument(text.replace(/^\ufeff/, "")) });
  }
  return documents;
}

function parseDocument(text: string): Pick<LegacyMemoryDocument, "body" | "type" | "source"> {
  const lines = text.split(/\r?\n/);
  const end = lines.findIndex((line, position) => position > 0 && line.trim() === "---");
  if (lines[0]?.trim() !== "---" || end === -1) return { body: text.trim() };
  try {
    const head: unknown = parse(lines.slice(1, end).join("\n"), { logLevel: "error" });
    const { type, source } = recordOf(head);
    const body = lines.slice(end + 1).join("\n");
    return { body: body.trim(), type, source };
  } catch {
    return { body: text.trim() };
  }
}

/**
 * Decides what becomes of an old memory file. Only lessons that are true everywhere are imported: old facts about the
 * user could replace newer ones.
 */
export function classify({ filename, body, type, source }: LegacyMemoryDocument): Disposition {
  if (body === "" || DAILY_LOG.test(filename)) return "skipped";
  const isReusable = type === "feedback" && source === "agent_explicit" && !BOUND_TO_ITS_TIME.test(body);
  return isReusable ? "imported" : "review";
}

export function reasonFor({ type }: LegacyMemoryDocument, disposition: Disposition): string {
  if (disposition === "imported") return "已迁入可复用的工作经验";
  if (disposition === "skipped") return "属于按日记录或空内容，不迁入长期记忆";
  return type === "feedback"
    ? "依赖历史环境或一次性任务，需确认仍然适用"
    : "包含用户资料，需避免覆盖当前档案";
}
