import { readFile, rm } from "node:fs/promises";
import { join, resolve } from "node:path";
import { isRecord } from "../../../shared/isRecord.ts";
import { messageOf } from "../../api/ApiFailure.ts";
import type { ConversationFolders } from "../../conversations/ConversationFolders.ts";
import { realPath } from "../../files/secretPaths.ts";
import { isInside } from "../../storage/isInside.ts";
import { storedMessage } from "../database/values.ts";
import { parseJsonOrText } from "./parseAnswers.ts";

const PAYLOAD_KEY = "tavoagent_ingest_payload";

export interface ToolResult {
  content: { type: string; text?: string }[];
  isError?: boolean;
  structuredContent?: Record<string, unknown>;
}

export interface ResolvedLeadPayload {
  payload?: unknown;
  /** The file in which the called tool has saved its data. */
  rawArtifactPath?: string;
  /** Whether the file at `rawArtifactPath` is deleted once its data are in the database. */
  ephemeralArtifact?: boolean;
  /** Why the tool call failed; undefined if it succeeded. */
  error?: string;
}

/** Finds the data in a tool's result: in `structuredContent`, in a file that the text names, or in the text itself. */
export class LeadMcpPayloadResolver {
  readonly #folders: ConversationFolders;
  readonly #conversationId: string | undefined;

  constructor(folders: ConversationFolders, conversationId: string | undefined) {
    this.#folders = folders;
    this.#conversationId = conversationId;
  }

  async resolve(result: string | ToolResult): Promise<ResolvedLeadPayload> {
    const { content, isError, structuredContent }: ToolResult =
      typeof result === "string" ? { content: [{ type: "text", text: result }] } : result;
    const text = content.flatMap((part) => (part.type === "text" ? (part.text ?? "") : [])).join("\n");
    if (!text) return { error: "MCP returned no text payload" };
    if (isError || /^\s*(error:|请求失败:|错误：)/i.test(text)) return { error: storedMessage(text) };
    if (structuredContent && PAYLOAD_KEY in structuredContent)
      return { payload: structuredContent[PAYLOAD_KEY] };
    const payload = parseJsonOrText(text);
    if (isRecord(payload) && payload.saved_to_file === true && typeof payload.file_path === "string") {
      return this.#readSavedFile(payload.file_path, payload.delete_after_ingest === true);
    }
    // The map service answers in lines of JSON, so even its error message arrives in a list, as the only entry.
    const error = refusalIn(Array.isArray(payload) && payload.length === 1 ? payload[0] : payload);
    return error === undefined ? { payload } : { error };
  }

  async cleanupAfterSuccess({ ephemeralArtifact, rawArtifactPath }: ResolvedLeadPayload): Promise<void> {
    if (ephemeralArtifact && rawArtifactPath) await rm(rawArtifactPath, { force: true });
  }

  /** The path comes from an outside service, so only files in the conversation's result folders are read or deleted. */
  async #readSavedFile(rawArtifactPath: string, ephemeralArtifact: boolean): Promise<ResolvedLeadPayload> {
    try {
      const id = this.#conversationId;
      const allowed = id ? [join(this.#folders.of(id), "results"), this.#folders.outputs(id)] : [];
      const file = await realPath(resolve(rawArtifactPath));
      if (!(await Promise.all(allowed.map(realPath))).some((folder) => isInside(folder, file))) {
        throw new Error("The file lies outside the tool-result folders");
      }
      const payload = JSON.parse(await readFile(file, "utf8"));
      return { payload, rawArtifactPath: file, ephemeralArtifact };
    } catch (error) {
      return { rawArtifactPath, error: `Failed to read MCP artifact: ${messageOf(error)}` };
    }
  }
}

function refusalIn(answer: unknown): string | undefined {
  if (!isRecord(answer) || typeof answer.code !== "number" || answer.code < 400) return undefined;
  const { data, msg, code } = answer;
  if (data && (typeof data !== "object" || Object.keys(data).length > 0)) return undefined;
  return typeof msg === "string" ? msg : `MCP business error ${code}`;
}
