import { hash } from "node:crypto";
import { readFile, stat } from "node:fs/promises";
import { composed } from "../../shared/composed.ts";
import { isMissing } from "../files/atomicFile.ts";
import type { Message } from "../models/types.ts";

/** A file's state when a tool call read or wrote it. It is stored in the session, with the call's result. */
export interface SeenFile {
  file: string;
  modified: number;
  /** Sessions of earlier versions have no `size` and no `contentHash`. */
  size?: number;
  contentHash?: string;
  /** The lines that "read" has shown; absent when the model knows the whole file. */
  lines?: { first: number; last: number; total: number };
}

export async function seenFile(file: string): Promise<SeenFile> {
  const { mtimeMs } = await stat(file);
  return seenContent(file, mtimeMs, await readFile(file));
}

export function seenContent(file: string, modified: number, bytes: Uint8Array): SeenFile {
  return { file, modified, size: bytes.length, contentHash: hash("sha256", bytes) };
}

/**
 * Whether the file contains something that the model has not seen and would overwrite: an offer from another
 * conversation with the same name, or the user's corrections. If a command or a sync program has only touched the file,
 * nothing has changed.
 */
export async function holdsUnseenText(file: string, history: readonly Message[]): Promise<boolean> {
  const states = history
    .map((one) =>
      one.role === "toolResult" && !one.isShortened ? (one.details as Partial<SeenFile>) : undefined,
    )
    .filter((details) => composed(details?.file ?? "") === composed(file)) as Partial<SeenFile>[];
  const seen = states.at(-1);
  const present = await stat(file).catch((error) => {
    if (!isMissing(error)) throw error;
  });
  if (!present?.isFile() || present.size === 0) return false;
  if (!seen || !isShownWhole(states.filter((state) => state.contentHash === seen.contentHash))) return true;
  const { modified, size = present.size, contentHash } = seen;
  // Some programs give a file its old time again after they have changed it, so the size counts, too.
  if (present.mtimeMs === modified && present.size === size) return false;
  return contentHash !== hash("sha256", await readFile(file));
}

/** Whether the model has seen the whole file. It reads a long text part by part. */
function isShownWhole(states: readonly Partial<SeenFile>[]): boolean {
  let shown = 0;
  return states.some(({ lines }) => {
    if (lines && lines.first <= shown + 1) shown = Math.max(shown, lines.last);
    return !lines || shown === lines.total;
  });
}
