import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { mkdir, mkdtemp, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { CallToolResult, Client } from "@modelcontextprotocol/client";
import { renameWhenFree } from "../../../../desktop/system/renameWhenFree.mjs";
import { userFolder } from "../../../../desktop/system/userFolders.ts";
import { isRecord } from "../../../../shared/isRecord.ts";
import { freePlace, safeName } from "../../sites/downloadPlace.ts";
import type { ToolAnswer } from "../actionOutcomes.ts";
import { artifactPath } from "../artifactPath.ts";
import { type BrowserToolInput, TOOL_PREFIX } from "../browserActions.ts";
import { snapshotChanges } from "../snapshotChanges.ts";
import type { BrowserRelay } from "./BrowserRelay.ts";
import { translateCall } from "./translateCall.ts";

/** What the program may take beyond the time that a call gives it. */
const CALL_LIMIT_MS = 90_000;

/** Has the outside program carry out the actions of one run. */
export class OutsideAutomation {
  readonly #client: Client;
  readonly #relay: Pick<BrowserRelay, "takeFileName">;
  readonly #session: string | undefined;
  #lastSnapshot = "";
  #isPrivate = false;

  /** With a session of its own, a conversation works in a tab of its own. */
  constructor(client: Client, relay: Pick<BrowserRelay, "takeFileName">, conversationId?: string) {
    this.#client = client;
    this.#relay = relay;
    this.#session = conversationId && conversationBrowserSession(conversationId);
  }

  async invoke(toolName: string, input: BrowserToolInput): Promise<ToolAnswer> {
    const name = toolName.replace(TOOL_PREFIX, "");
    if (name === "diff_snapshot") {
      const before = this.#lastSnapshot;
      const current = await this.#call("snapshot", { interactive: true });
      if (current.isError) return current;
      this.#lastSnapshot = current.text;
      return { text: JSON.stringify(snapshotChanges(before, current.text)), isError: false };
    }
    // Where it only shares a browser, the program knows nothing of files that are there already.
    if (name === "wait_for_download" && existsSync(input.path ?? "")) {
      return { text: JSON.stringify({ path: input.path }), isError: false };
    }
    if (name === "download" && input.path === undefined) return this.#download(input);
    const isArtifact = name === "screenshot" || name === "pdf";
    const path = input.path ?? (isArtifact ? await artifactPath(name) : undefined);
    if (path !== undefined) await mkdir(dirname(path), { recursive: true });
    let answer: ToolAnswer = { text: "", isError: false };
    for (const call of translateCall(name, { ...input, ...(path !== undefined && { path }) })) {
      answer = await this.#call(call.name, call.input);
      // The page that was to go back or forward has gone before it could answer.
      if (/^(back|forward)$/.test(name) && answer.text.includes("Inspected target navigated")) {
        answer = await this.#call("get_url");
      }
      if (answer.isError) return answer;
    }
    if (name === "snapshot") this.#lastSnapshot = answer.text;
    return answer;
  }

  /** Into the downloads folder, by the name that the page gives it. The program asks for one before it is known. */
  async #download(input: BrowserToolInput): Promise<ToolAnswer> {
    const downloads = await userFolder("downloads");
    await mkdir(downloads, { recursive: true });
    const folder = await mkdtemp(join(downloads, "download-"));
    try {
      const file = join(folder, "file");
      const answer = await this.invoke("download", { ...input, path: file });
      if (answer.isError) return answer;
      const fileName = this.#relay.takeFileName(folder) ?? "download";
      const place = freePlace(downloads, safeName(fileName));
      await renameWhenFree(file, place);
      return { ...answer, text: place };
    } finally {
      await rm(folder, { recursive: true, force: true, maxRetries: 3 }).catch(() => {});
    }
  }

  async #call(name: string, input: Record<string, unknown> = {}): Promise<ToolAnswer> {
    if (!this.#isPrivate) {
      this.#isPrivate = true;
      // Otherwise the first page opens a port, through which every account of the computer could drive the browser.
      await this.#call("stream_disable");
    }
    const { ms, timeoutMs } = input;
    const result = await this.#client.callTool(
      { name: TOOL_PREFIX + name, arguments: { ...input, session: this.#session } },
      { timeout: CALL_LIMIT_MS + Number(timeoutMs ?? ms ?? 0) },
    );
    return parseToolResult(result);
  }
}

/** Short, since it becomes part of a socket's path. */
function conversationBrowserSession(conversationId: string): string {
  return `c${createHash("sha256").update(conversationId).digest("hex").slice(0, 12)}`;
}

export function parseToolResult({ content, isError }: CallToolResult): ToolAnswer {
  const texts = content.flatMap((block) => (block.type === "text" ? block.text : []));
  return { text: withoutLifecycle(texts.join("\n")), isError: isError === true };
}

/** Most answers come in a wrapping that tells at length how the browser was started. */
function withoutLifecycle(text: string): string {
  if (!text.includes('"lifecycle"')) return text;
  try {
    const { data } = JSON.parse(text);
    if (!isRecord(data) || !("lifecycle" in data)) return text;
    const { lifecycle, ...rest } = data;
    return JSON.stringify(rest);
  } catch {
    return text;
  }
}
