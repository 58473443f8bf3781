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

/** What `agent-browser` may take for a call, in addition to the time limit that the call itself names. */
const CALL_LIMIT_MS = 90_000;

/** Has the outside program `agent-browser` carry out the browser actions of one run. */
export class OutsideAutomation {
  readonly #client: Client;
  readonly #relay: Pick<BrowserRelay, "takeFileName">;
  readonly #session: string | undefined;
  #lastSnapshot = "";
  #isPrivate = false;

  /** With a `conversationId`, `agent-browser` works in a tab of that conversation's own. */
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
    // When `agent-browser` shares our browser, it does not notice an earlier download, and would wait in vain.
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
      // The page left before it could answer, so going back or forward has worked: ask for the new address.
      if (/^(back|forward)$/.test(name) && answer.text.includes("Inspected target navigated")) {
        answer = await this.#call("get_url");
      }
      if (answer.isError) return answer;
    }
    if (name === "snapshot") this.#lastSnapshot = answer.text;
    return answer;
  }

  /**
   * Downloads a file into the user's downloads folder, under the name that the page proposes. `agent-browser` wants a
   * path before that name is known, so the file first goes into a temporary folder.
   */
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
      // By default `agent-browser` opens a port as soon as it has a page, and through it every account of the computer
      // could drive the browser.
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

/** A session's name is short, because it becomes part of a socket's path, whose length is limited. */
function conversationBrowserSession(conversationId: string): string {
  return `c${createHash("sha256").update(conversationId).digest("hex").slice(0, 12)}`;
}

export function parseToolResult({ content, isError }: CallToolResult): ToolAnswer {
  const texts = content.flatMap((block) => (block.type === "text" ? block.text : []));
  return { text: withoutLifecycle(texts.join("\n")), isError: isError === true };
}

/** Takes out the member `lifecycle`, which tells at length how the browser was started. Most answers have it. */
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
