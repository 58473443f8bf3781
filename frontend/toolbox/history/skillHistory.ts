/*
 * Keeps and reads the record of changes to a skill, and undoes them. Each skill has a history
 * folder with an index, one JSON entry per line, and copies of earlier file contents. Entries are
 * only appended here: an undo doesn't delete the old entry but adds one of its own. The index is
 * also what ties a turn to its copies, so the copies must exist before their entry is written.
 */
import { generateId } from "../../../shared/generateId.ts";
import { getHistoryDir, joinPath } from "../../../shared/skills/skillFolders.ts";
import {
  HISTORY_INDEX_FILE,
  parseHistoryLine,
  type SkillHistoryEntry,
  type SkillHistoryFileChange,
} from "../../../shared/skills/skillHistory.ts";
import { invoke } from "../../shell/api/invoke.ts";
import {
  appendTextFile,
  copyFile,
  exists,
  mkdir,
  readTextFile,
  remove,
} from "../../shell/desktopBridge/fileSystem.ts";
import { homeDir } from "../../shell/desktopBridge/paths.ts";
import { failureText } from "../../shell/toasts/showFailure.ts";

async function indexOf(skillDir: string): Promise<string> {
  return joinPath(getHistoryDir(await homeDir(), skillDir), HISTORY_INDEX_FILE);
}

/** What was changed in the skill, the newest entry first. */
export async function readHistory(skillDir: string): Promise<SkillHistoryEntry[]> {
  // A missing index reads as empty text and so gives an empty history. Lines for which the parser
  // returns nothing are dropped without affecting the others.
  const lines = (await textOrNothing(await indexOf(skillDir))).split("\n");
  return lines.flatMap((line) => parseHistoryLine(line) ?? []).sort((a, b) => b.ts - a.ts);
}

/** Keeps copies of files that are about to be replaced, so that the user can undo that like a change by the agent. */
export async function keepReplaced(skillDir: string, paths: readonly string[]): Promise<void> {
  if (paths.length === 0) return;
  const turnId = generateId();
  const backups = joinPath(getHistoryDir(await homeDir(), skillDir), turnId);
  await mkdir(backups, { recursive: true });
  const files = await Promise.all(
    paths.map(async (relPath, place): Promise<SkillHistoryFileChange> => {
      const file = joinPath(skillDir, relPath);
      // A path without a file yet is recorded as created, so undoing the turn deletes the file
      // that will be written there.
      if (!(await exists(file))) return { relPath, snapshotPath: null, action: "created" };
      // Copies are named by their place in the list: "docs/a.md" at place 1 is stored as "1". This
      // needs no subfolders and keeps files of the same name apart.
      const snapshotPath = joinPath(backups, String(place));
      await copyFile(file, snapshotPath);
      return { relPath, snapshotPath, action: "modified" };
    }),
  );
  // Reached only when all copies have succeeded, as one failure rejects Promise.all.
  // JSON.stringify without indentation keeps the entry on one line, which the index needs.
  const entry: SkillHistoryEntry = { turnId, ts: Date.now(), op: "update", files };
  await appendTextFile(await indexOf(skillDir), `${JSON.stringify(entry)}\n`);
}

/** Undoes a turn's changes as far as possible. Each failure is reported as "file: reason". */
export async function revertTurn(skillDir: string, { turnId, files }: SkillHistoryEntry) {
  const restored: SkillHistoryFileChange[] = [];
  const failed: string[] = [];
  // Files are handled one after another, and a failure is noted instead of thrown, so the
  // remaining files still get their turn.
  for (const change of files) {
    await revertFile(skillDir, change).then(
      () => restored.push({ ...change, snapshotPath: null }),
      (error) => failed.push(`${change.relPath}: ${failureText(error)}`),
    );
  }
  if (restored.length > 0) {
    const entry: SkillHistoryEntry = {
      turnId: generateId(),
      ts: Date.now(),
      op: "revert",
      files: restored,
      summary: `Reverted turn ${turnId}`,
      revertedTurnId: turnId,
    };
    // The files are already restored at this point, so a failure to record the undo is ignored and
    // the result still reports them.
    await appendTextFile(await indexOf(skillDir), `${JSON.stringify(entry)}\n`).catch(() => {});
  }
  return { restored: restored.length, failed };
}

/**
 * A created file is undone by deleting it; the other actions need the kept copy. The errors thrown
 * here become the reasons that revertTurn collects.
 */
async function revertFile(
  skillDir: string,
  { relPath, snapshotPath, action }: SkillHistoryFileChange,
): Promise<void> {
  const target = fileOfSkill(skillDir, relPath);
  if (action === "created") return remove(target);
  const wasRemoved = action === "removed";
  if (!snapshotPath) throw new Error(wasRemoved ? "tombstone missing" : "snapshot missing");
  if (!(await exists(snapshotPath)))
    throw new Error(`${wasRemoved ? "tombstone" : "backup file"} no longer exists`);
  await invoke("restore_from_backup", { target, backup: snapshotPath });
}

/**
 * Builds a path inside the skill and throws for an empty path, a leading slash or backslash, a
 * drive letter, or ".." as a whole segment. "../x" and "a/../b" are refused, while "a..b/c.md"
 * passes.
 */
function fileOfSkill(skillDir: string, relPath: string): string {
  if (/^$|^[\\/]|^[a-z]:|(^|[\\/])\.\.([\\/]|$)/i.test(relPath))
    throw new Error(`Unsafe path detected: ${relPath}`);
  return joinPath(skillDir, relPath);
}

/** The lines of a unified diff between the file before the change and as it is now, without the diff's head. */
export async function diffOfChange(
  skillDir: string,
  { relPath, snapshotPath, action }: SkillHistoryFileChange,
): Promise<string[]> {
  // Without a kept copy the earlier side is empty, so all lines appear as added; for a removed
  // file the present side is empty, so they appear as removed. The diff library is loaded only
  // when it is needed.
  const [{ createPatch }, before, after] = await Promise.all([
    import("diff"),
    snapshotPath ? textOrNothing(snapshotPath) : "",
    action === "removed" ? "" : textOrNothing(fileOfSkill(skillDir, relPath)),
  ]);
  // The first four lines are the patch's head, and the last piece is the empty text after the
  // final line break. Equal files leave an empty list.
  return createPatch(relPath, before, after).split("\n").slice(4, -1);
}

/**
 * Any failure to read counts as an empty file, not only a missing one.
 */
function textOrNothing(path: string): Promise<string> {
  return readTextFile(path).catch(() => "");
}
