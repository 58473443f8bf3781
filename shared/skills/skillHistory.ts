export const HISTORY_INDEX_FILE = "index.jsonl";

/**
 * A line of the history's index: what one turn of the agent, one revert or one installed package has changed in a
 * skill.
 */
export interface SkillHistoryEntry {
  turnId: string;
  ts: number;
  op: "edit" | "patch" | "write_file" | "remove_file" | "update" | "revert";
  files: SkillHistoryFileChange[];
  summary?: string;
  revertedTurnId?: string;
}

export interface SkillHistoryFileChange {
  /** The file's path inside the skill's folder, with "/" on every system. */
  relPath: string;
  /** A copy of the file as it was before it was modified or removed. */
  snapshotPath: string | null;
  action: "modified" | "created" | "removed";
}

/** Reads a line of the history's index; `undefined` for one that is blank, cut off or no entry. */
export function parseHistoryLine(line: string): SkillHistoryEntry | undefined {
  try {
    const entry = JSON.parse(line);
    return entry.turnId && typeof entry.ts === "number" && Array.isArray(entry.files) ? entry : undefined;
  } catch {
    return undefined;
  }
}
