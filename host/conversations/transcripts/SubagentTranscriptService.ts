/*
 * Finds the transcript of a subagent's run and adds the run's status and times to it. `readForRun`
 * first looks up the run's stored status, which may also supply the path, and then reads the
 * transcript through a small cache. A locator that does not match a run of this conversation still
 * gets a transcript if it has a path itself, but without run details.
 */
import { lstat } from "node:fs/promises";
import { resolve } from "node:path";
import { readRunStatus, runFolder } from "../../../runtime/extensions/subagents/runStatus.ts";
import { numberIn, textOf } from "../../../shared/looseValues.ts";
import type { SubagentTranscript, SubagentTranscriptLocator } from "../../../shared/subagentTranscript.ts";
import { isInside } from "../../storage/isInside.ts";
import type { ConversationFolders } from "../ConversationFolders.ts";
import { readChildTranscript } from "./readChildTranscript.ts";

const CACHED_TRANSCRIPTS = 32;
const COMPLETED = ["complete", "completed"];
const FAILED = ["failed", "stopped", "rejected", "error"];

type DurableRun = Pick<SubagentTranscript, "runStatus" | "runStartedAt" | "runEndedAt" | "runDurationMs"> &
  Pick<SubagentTranscriptLocator, "transcriptPath">;

/** Reads the transcripts of a conversation's subagents. It refuses files outside of the conversation's folder. */
export class SubagentTranscriptService {
  readonly #folders: ConversationFolders;
  readonly #cache = new Map<string, { signature: string; transcript: SubagentTranscript }>();

  constructor(folders: ConversationFolders) {
    this.#folders = folders;
  }

  async readForRun(conversationId: string, locator: SubagentTranscriptLocator): Promise<SubagentTranscript> {
    // Read the status before the transcript: if it says that the run has ended, the transcript is complete by then.
    const { transcriptPath, ...run } = (await this.#resolveDurableRun(conversationId, locator)) ?? {};
    // An empty path counts as missing, so the next source is tried.
    const path = locator.transcriptPath || transcriptPath || locator.sessionFile;
    const transcript = path ? await this.#read(conversationId, path) : { events: [], truncated: false };
    return { ...transcript, path: path ?? "", ...run };
  }

  async #read(conversationId: string, path: string): Promise<SubagentTranscript> {
    const folder = this.#folders.agentSession(conversationId);
    const key = resolve(path);
    // `lstat` does not follow links, so a link is not a regular file here and goes past the cache,
    // as does a path outside of the folder.
    const found = isInside(folder, key) ? await lstat(key).catch(() => undefined) : undefined;
    if (!found?.isFile()) return readChildTranscript(path, folder);
    // Taken before the read: if the file grows meanwhile, the next call sees another signature and
    // reads again.
    const signature = `${found.size}:${found.mtimeMs}`;
    const known = this.#cache.get(key);
    if (known?.signature === signature) return known.transcript;
    const transcript = await readChildTranscript(path, folder);
    // Setting a known key would keep its old place in the map. Deleting it first moves it to the
    // end, so the first key is the one stored longest ago, which goes when a 33rd entry comes in.
    this.#cache.delete(key);
    this.#cache.set(key, { signature, transcript });
    const [oldest = key] = this.#cache.keys();
    if (this.#cache.size > CACHED_TRANSCRIPTS) this.#cache.delete(oldest);
    return transcript;
  }

  async #resolveDurableRun(
    conversationId: string,
    { runId, asyncDir, runIndex = 0 }: SubagentTranscriptLocator,
  ): Promise<DurableRun | undefined> {
    const folder = runId && runFolder(this.#folders.subagentRuns, runId);
    // The folder is derived from the run id, and the locator's own folder must be the same one.
    if (!folder || !asyncDir || resolve(asyncDir) !== resolve(folder)) return undefined;
    const status = await readRunStatus(folder);
    if (!status || status.runId !== runId) return undefined;
    // A run whose session lies outside of this conversation's folder is treated as not found.
    if (!isInside(this.#folders.agentSession(conversationId), status.sessionId)) return undefined;
    const step = status.steps[runIndex];
    // Without a step at this index, or without a status in it, the state of the whole run counts.
    const state = step?.status || status.state;
    // A missing duration becomes -1 and is dropped below like other negative ones, while 0 is
    // kept.
    const duration = numberIn(step?.durationMs) ?? -1;
    return {
      transcriptPath: typeof step?.transcriptPath === "string" ? step.transcriptPath.trim() : undefined,
      runStatus: COMPLETED.includes(state) ? "completed" : FAILED.includes(state) ? "error" : "running",
      runStartedAt: timeOf(step?.startedAt) ?? timeOf(status.startedAt),
      runEndedAt: timeOf(step?.endedAt),
      runDurationMs: duration >= 0 ? duration : undefined,
    };
  }
}

function timeOf(value: unknown): number | undefined {
  // Text that is not a date gives NaN, which is not above 0, so it ends as undefined like zero and
  // negative times.
  const time = numberIn(value) ?? Date.parse(textOf(value));
  return time > 0 ? time : undefined;
}
