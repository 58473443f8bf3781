export const HISTORY_INDEX_FILE = "index.jsonl";

/** What one turn of the agent, one revert or one package did to one skill. A line of the history's index. */
export interface SkillHistoryEntry {
  turnId: string;
  ts: number;
  op: "edit" | "patch" | "write_file" | "remove_file" | "update" | "revert";
  files: SkillHistoryFileChange[];
  summary?: string;
  revertedTurnId?: string;
}

export interface SkillHistoryFileChange {
  /** Inside the skill's folder, with "/". */
  relPath: string;
  /** A copy of what a modified or removed file held before. */
  snapshotPath: string | null;
  action: "modified" | "created" | "removed";
}

/** Nothing for a line that is blank, cut off or no entry. */
export function parseHistoryLine(line: string): SkillHistoryEntry | undefined {
  try {
    const entry = JSON.parse(line);
    return entry.turnId && typeof entry.ts === "number" && Array.isArray(entry.files) ? entry : undefined;
  } catch {
    return undefined;
  }
}
