import { hash } from "node:crypto";
import { readFile, stat } from "node:fs/promises";
import { isMissing } from "../files/atomicFile.ts";
import type { Message } from "../models/types.ts";

/** A file's state when a call read or wrote it. It lies in the session with the call's result. */
export interface SeenFile {
  file: string;
  modified: number;
  /** These two are missing in sessions of earlier versions. */
  size?: number;
  contentHash?: string;
}

export async function seenFile(file: string): Promise<SeenFile> {
  const { mtimeMs } = await stat(file);
  return seenContent(file, mtimeMs, await readFile(file));
}

export function seenContent(file: string, modified: number, bytes: Uint8Array): SeenFile {
  return { file, modified, size: bytes.length, contentHash: hash("sha256", bytes) };
}

/**
 * Whether somebody has changed the file since the model last saw it, as the user does who corrects an offer: the model
 * knows the old text, and would write it over the new one. A command or a sync program that has only touched the file has
 * changed nothing.
 */
export async function hasUnseenChange(file: string, history: readonly Message[]): Promise<boolean> {
  const seen = history
    .map((message) => (message.role === "toolResult" ? (message.details as Partial<SeenFile>) : undefined))
    .findLast((details) => details?.file === file);
  if (!seen) return false;
  const present = await stat(file).catch((error) => {
    if (!isMissing(error)) throw error;
  });
  if (!present) return false;
  const { modified, size = present.size, contentHash } = seen;
  // Some programs give what they have changed its old time.
  if (present.mtimeMs === modified && present.size === size) return false;
  return contentHash !== hash("sha256", await readFile(file));
}
