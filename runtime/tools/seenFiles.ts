import { hash } from "node:crypto";
import { readFile, stat } from "node:fs/promises";
import { isMissing } from "../files/atomicFile.ts";
import type { Message } from "../models/types.ts";

/** A file's state when a call read or wrote it. It lies in the session with the call's result. */
interface SeenFile {
  file: string;
  modified: number;
  /** Missing in sessions of earlier versions. */
  contentHash?: string;
}

export async function seenFile(file: string): Promise<SeenFile> {
  const { mtimeMs } = await stat(file);
  return seenContent(file, mtimeMs, await readFile(file));
}

export function seenContent(file: string, modified: number, bytes: Uint8Array): SeenFile {
  return { file, modified, contentHash: hash("sha256", bytes) };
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
  const present = await seenFile(file).catch((error) => {
    if (!isMissing(error)) throw error;
  });
  if (!present || present.modified === seen.modified) return false;
  return present.contentHash !== seen.contentHash;
}
