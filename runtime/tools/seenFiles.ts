import { hash } from "node:crypto";
import { readFile, stat } from "node:fs/promises";
import { composed } from "../../shared/composed.ts";
import { isMissing } from "../files/atomicFile.ts";
import type { Message } from "../models/types.ts";

/** A file's state when a call read or wrote it. It lies in the session with the call's result. */
export interface SeenFile {
  file: string;
  modified: number;
  /** These two are missing in sessions of earlier versions. */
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
 * Whether the model would write over something that it has not seen: an offer of another conversation under the same name,
 * or what the user has corrected in its own. A command or a sync program that has only touched the file has changed nothing.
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
  // Some programs give what they have changed its old time.
  if (present.mtimeMs === modified && present.size === size) return false;
  return contentHash !== hash("sha256", await readFile(file));
}

/** A long text is read part by part. */
function isShownWhole(states: readonly Partial<SeenFile>[]): boolean {
  let shown = 0;
  return states.some(({ lines }) => {
    if (lines && lines.first <= shown + 1) shown = Math.max(shown, lines.last);
    return !lines || shown === lines.total;
  });
}
