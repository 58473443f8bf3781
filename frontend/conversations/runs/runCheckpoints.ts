import { invoke } from "../../shell/api/invoke.ts";
import { exists, mkdir, readTextFile, remove } from "../../shell/desktopBridge/fileSystem.ts";
import { conversationFolder } from "../storage/conversationFolder.ts";

const MAX_CHECKPOINT_AGE_MS = 3_600_000;

/** Marks a conversation whose run is under way. If the program finds one when it starts, that run was cut off. */
export interface RunCheckpoint {
  conversationId: string;
  timestamp: number;
  status: "tool_executing" | "waiting";
  /** The turn that the run had reached. */
  turnCount: number;
}

async function checkpointPath(conversationId: string): Promise<string> {
  return `${await conversationFolder(conversationId)}/checkpoint.json`;
}

/** Ignores errors: a checkpoint that cannot be written is no reason to stop the run. */
export async function writeCheckpoint(checkpoint: RunCheckpoint): Promise<void> {
  try {
    await mkdir(await conversationFolder(checkpoint.conversationId), { recursive: true });
    const path = await checkpointPath(checkpoint.conversationId);
    // A crash in the middle of a plain write would leave an empty file, and the user would not be told that the run was
    // cut off.
    await invoke("atomic_write_text", { path, content: JSON.stringify(checkpoint) });
  } catch {}
}

export async function clearCheckpoint(conversationId: string): Promise<void> {
  try {
    await remove(await checkpointPath(conversationId));
  } catch {}
}

/**
 * The checkpoints of these conversations. Unreadable ones, and those older than `MAX_CHECKPOINT_AGE_MS`, are deleted.
 */
export async function findOrphanedCheckpoints(conversationIds: string[]): Promise<RunCheckpoint[]> {
  const checkpoints = await Promise.all(conversationIds.map(readCheckpoint));
  return checkpoints.filter((checkpoint) => checkpoint !== undefined);
}

async function readCheckpoint(conversationId: string): Promise<RunCheckpoint | undefined> {
  const path = await checkpointPath(conversationId);
  if (!(await exists(path))) return undefined;
  try {
    const checkpoint: RunCheckpoint = JSON.parse(await readTextFile(path));
    if (Date.now() - checkpoint.timestamp <= MAX_CHECKPOINT_AGE_MS) return checkpoint;
  } catch {}
  await clearCheckpoint(conversationId);
  return undefined;
}
