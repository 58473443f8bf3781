import { randomUUID } from "node:crypto";
import { mkdir, readdir, readFile, stat, utimes, writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { renameWhenFree, replaceFile } from "../../../runtime/files/atomicFile.ts";
import { exists } from "../../../runtime/files/exists.ts";
import { type FailureReport, reportOf } from "../../../shared/failures/Failure.ts";
import type { WikiCapture, WikiCaptureInput, WikiQueueStatus } from "../../../shared/knowledge/wiki.ts";
import { messageOf } from "../../api/ApiFailure.ts";
import { SerialQueue } from "../../storage/SerialQueue.ts";
import { readTextIfThere, unlessMissing } from "../common/files.ts";
import { firstCharacters, timeStamp } from "../common/text.ts";
import { captureText, parseCapture, validateCapture } from "./captureFormat.ts";
import { CAPTURE_STATES, type CaptureState, type WikiLayout } from "./WikiLayout.ts";

const STALE_CLAIM_MS = 10 * 60_000;
const ERROR_LENGTH = 2000;

/**
 * The captures that wait to be worked into pages. Each capture is a file, and each state has a folder. A change of
 * state is a single rename: a crash can't leave a capture in two states, and if several runs claim one, only one of
 * them gets it.
 */
export class WikiCaptureQueue {
  readonly #layout: WikiLayout;
  /**
   * Runs one change after another. A file that is rewritten while another call moves it would reappear in its old
   * folder.
   */
  readonly #changes = new SerialQueue();

  constructor(layout: WikiLayout) {
    this.#layout = layout;
  }

  async initialize(): Promise<void> {
    await Promise.all(CAPTURE_STATES.map((state) => mkdir(this.#path(state), { recursive: true })));
  }

  async enqueue(input: WikiCaptureInput): Promise<WikiCapture> {
    validateCapture(input);
    const now = new Date();
    const capture: WikiCapture = {
      ...input,
      id: `capture-${timeStamp(now)}-${randomUUID().slice(0, 8)}`,
      suggestedPages: input.suggestedPages ?? [],
      attachments: input.attachments ?? [],
      capturedAt: now.toISOString(),
      attempts: 0,
    };
    await replaceFile(this.#path("queued", fileNameOf(capture.id)), captureText(capture));
    return capture;
  }

  /** Claims the oldest waiting capture, or the one with this id. Returns null if none is waiting. */
  async claim(id?: string): Promise<WikiCapture | null> {
    await this.recoverStale();
    return this.#changes.run(async () => {
      for (const name of id === undefined ? await this.#names("queued") : [fileNameOf(id)]) {
        const capture = await this.#readOrQuarantine("queued", name);
        if (!capture || !(await this.#move(name, "queued", "processing"))) continue;
        const now = new Date();
        const claimed = { ...capture, claimedAt: now.toISOString() };
        await utimes(this.#path("processing", name), now, now);
        await replaceFile(this.#path("processing", name), captureText(claimed));
        return claimed;
      }
      return null;
    });
  }

  complete(id: string): Promise<void> {
    return this.#changes.run(async () => {
      const state = await this.#locate(id);
      if (state !== "archive") await this.#move(fileNameOf(id), state, "archive");
    });
  }

  fail(id: string, message: string, maxAttempts = 3): Promise<"queued" | "failed"> {
    return this.#changes.run(async () => {
      const state = await this.#locate(id);
      if (state === "archive") throw new Error(`Capture 已归档，不能记录失败：${id}`);
      const name = fileNameOf(id);
      const capture = parseCapture(await readFile(this.#path(state, name), "utf8"), name);
      const attempts = capture.attempts + 1;
      const lastError = firstCharacters(message, ERROR_LENGTH);
      await replaceFile(
        this.#path(state, name),
        captureText({ ...capture, attempts, lastError, claimedAt: undefined }),
      );
      const next = attempts >= maxAttempts ? "failed" : "queued";
      if (next !== state) await this.#move(name, state, next);
      return next;
    });
  }

  /** Puts captures that a run has claimed but not finished back into the queue. */
  giveBack(ids: Iterable<string>): Promise<void> {
    return this.#changes.run(async () => {
      for (const id of ids) await this.#move(fileNameOf(id), "processing", "queued");
    });
  }

  /**
   * Puts captures that were claimed too long ago, for instance by a program that has crashed, back into the queue.
   * Returns their ids.
   */
  recoverStale(staleMs = STALE_CLAIM_MS): Promise<string[]> {
    return this.#changes.run(async () => {
      const recovered: string[] = [];
      for (const name of await this.#names("processing")) {
        const capture = await this.#readOrQuarantine("processing", name);
        if (!capture) continue;
        const since =
          Date.parse(capture.claimedAt ?? "") || (await stat(this.#path("processing", name))).mtimeMs;
        if (Date.now() - since > staleMs && (await this.#move(name, "processing", "queued"))) {
          recovered.push(basename(name, ".md"));
        }
      }
      return recovered;
    });
  }

  /** Returns the captures in this state, oldest first, and the files that can't be read as a capture. */
  async scan(
    state: CaptureState,
  ): Promise<{ records: WikiCapture[]; invalid: ({ path: string } & FailureReport)[] }> {
    // Captures that a crashed program had claimed would otherwise never be listed again.
    if (state === "queued") await this.recoverStale();
    const records: WikiCapture[] = [];
    const invalid: ({ path: string } & FailureReport)[] = [];
    for (const name of await this.#names(state)) {
      const text = await readTextIfThere(this.#path(state, name));
      // The file was moved since the folder was listed, for instance because the capture was claimed.
      if (text === undefined) continue;
      try {
        records.push(parseCapture(text, name));
      } catch (error) {
        invalid.push({ path: this.#layout.relativeToRoot(this.#path(state, name)), ...reportOf(error) });
      }
    }
    return { records, invalid };
  }

  async list(state: CaptureState): Promise<WikiCapture[]> {
    return (await this.scan(state)).records;
  }

  /** Only counts the files and reads none, because the archive grows without limit. */
  async status(): Promise<WikiQueueStatus> {
    const count = async (state: CaptureState) => (await this.#names(state)).length;
    return {
      queued: await count("queued"),
      processing: await count("processing"),
      failed: await count("failed"),
      archived: await count("archive"),
    };
  }

  #path(state: CaptureState, name = ""): string {
    return join(this.#layout.captureDirectory(state), name);
  }

  /** The file names in a state's folder, oldest capture first: each name begins with the time of the capture. */
  async #names(state: CaptureState): Promise<string[]> {
    const names = (await unlessMissing(readdir(this.#path(state)))) ?? [];
    return names.filter((name) => name.endsWith(".md")).sort();
  }

  async #locate(id: string): Promise<CaptureState> {
    for (const state of ["processing", "queued", "failed", "archive"] as const) {
      if (await exists(this.#path(state, fileNameOf(id)))) return state;
    }
    throw new Error(`Capture 不存在或状态不匹配：${id}`);
  }

  /** Returns false if another process has moved the file before. */
  async #move(name: string, from: CaptureState, to: CaptureState): Promise<boolean> {
    await mkdir(this.#path(to), { recursive: true });
    return (
      (await unlessMissing(renameWhenFree(this.#path(from, name), this.#path(to, name)).then(() => true))) ??
      false
    );
  }

  /**
   * Reads a capture. A file that can't be read as one is moved to the failed captures, so that it does not block the
   * queue.
   */
  async #readOrQuarantine(state: CaptureState, name: string): Promise<WikiCapture | undefined> {
    const text = await readTextIfThere(this.#path(state, name));
    if (text === undefined) return undefined;
    try {
      return parseCapture(text, name);
    } catch (error) {
      if (!(await this.#move(name, state, "failed"))) return undefined;
      const note = [
        "# Capture 解析失败",
        "",
        `- file: ${name}`,
        `- at: ${new Date().toISOString()}`,
        `- reason: ${messageOf(error)}`,
        "",
      ];
      await writeFile(this.#path("failed", `${name}.error.txt`), note.join("\n")).catch(() => {});
      return undefined;
    }
  }
}

function fileNameOf(id: string): string {
  if (!/^[a-z0-9-]+$/i.test(id)) throw new Error("Capture ID 无效");
  return `${id}.md`;
}
