import { stat } from "node:fs/promises";
import { isMissing } from "../files/atomicFile.ts";
import type { Message } from "../models/types.ts";

/** A file's state when a call read or wrote it. It lies in the session with the call's result. */
interface SeenFile {
  file: string;
  modified: number;
}

export async function seenFile(file: string): Promise<SeenFile> {
  return { file, modified: (await stat(file)).mtimeMs };
}

/**
 * Fails when somebody has changed the file since the model last saw it, as the user does who corrects an offer: the
 * model knows the old text, and would write it over the new one.
 */
export async function refuseUnseenChange(file: string, history: readonly Message[]): Promise<void> {
  const seen = history
    .map((message) => (message.role === "toolResult" ? (message.details as Partial<SeenFile>) : undefined))
    .findLast((details) => details?.file === file);
  if (!seen) return;
  const present = await seenFile(file).catch((error) => {
    if (!isMissing(error)) throw error;
  });
  if (present && present.modified !== seen.modified)
    throw new Error(
      `${file} has been changed since you last saw it, perhaps by the user. Read it again, and keep what is new in it`,
    );
}
