import { randomUUID } from "node:crypto";
import { readFile, rm } from "node:fs/promises";
import { join, relative, resolve } from "node:path";
import { replaceFile } from "../../runtime/files/atomicFile.ts";
import { exists } from "../../runtime/files/exists.ts";
import { readRegularFile } from "../../runtime/files/regularFiles.ts";
import { getHistoryDir } from "../../shared/skills/skillFolders.ts";
import {
  HISTORY_INDEX_FILE,
  parseHistoryLine,
  type SkillHistoryEntry,
  type SkillHistoryFileChange,
} from "../../shared/skills/skillHistory.ts";
import { checkReachable } from "../storage/checkReachable.ts";
import { KeyedQueues } from "../storage/KeyedQueues.ts";

/** Runs of several conversations may change one skill at once, so its history is written one change after another. */
const historyWrites = new KeyedQueues();

/** Records what one run does to skills, with an entry for each skill, so that the user can undo it. */
export class SkillTurnHistory {
  readonly #home: string;
  readonly #turnId = randomUUID();
  /** The keys are the skills' folders. */
  readonly #entries = new Map<string, SkillHistoryEntry>();

  constructor(home: string) {
    this.#home = home;
  }

  /**
   * To be called before a file of a skill is changed. When it resolves, the backup and its entry are on the disk, so
   * that a crash loses neither.
   */
  async keep(folder: string, file: string, op: SkillHistoryEntry["op"]): Promise<void> {
    const skillDir = resolve(folder);
    const history = getHistoryDir(this.#home, skillDir);
    await historyWrites.run(history, async () => {
      const entry = this.#entries.get(skillDir) ?? { turnId: this.#turnId, ts: Date.now(), op, files: [] };
      const relPath = relative(skillDir, file).replaceAll("\\", "/");
      if (entry.files.some((change) => change.relPath === relPath)) return;
      const backup = join(history, this.#turnId, String(entry.files.length));
      const snapshotPath = (await exists(file)) ? backup : null;
      if (snapshotPath) await replaceFile(snapshotPath, await readRegularFile(file));
      const existing = op === "remove_file" ? "removed" : "modified";
      entry.files.push({ relPath, snapshotPath, action: snapshotPath ? existing : "created" });
      this.#entries.set(skillDir, entry);
      await this.#save(history, entry);
    });
  }

  /**
   * To be called at the end of the run. If a change has failed and the file is still the same as before, the history
   * forgets that file.
   */
  async finish(): Promise<void> {
    for (const [skillDir, entry] of this.#entries) {
      const history = getHistoryDir(this.#home, skillDir);
      await historyWrites.run(history, async () => {
        const files: SkillHistoryFileChange[] = [];
        for (const change of entry.files) {
          if (await hasChanged(skillDir, change)) files.push(change);
          else if (change.snapshotPath) await rm(change.snapshotPath, { force: true });
        }
        if (files.length < entry.files.length) await this.#save(history, { ...entry, files });
      });
    }
    this.#entries.clear();
  }

  async #save(history: string, entry: SkillHistoryEntry): Promise<void> {
    const index = join(history, HISTORY_INDEX_FILE);
    const lines = (await exists(index)) ? (await readFile(index, "utf8")).split("\n") : [];
    const kept = lines.filter((line) => line && parseHistoryLine(line)?.turnId !== entry.turnId);
    if (entry.files.length > 0) kept.push(JSON.stringify(entry));
    await replaceFile(index, kept.map((line) => `${line}\n`).join(""));
  }
}

async function hasChanged(
  skillDir: string,
  { relPath, snapshotPath }: SkillHistoryFileChange,
): Promise<boolean> {
  await checkReachable(skillDir);
  const file = join(skillDir, relPath);
  const isThere = await exists(file);
  if (!snapshotPath || !isThere) return isThere !== Boolean(snapshotPath);
  return !(await readRegularFile(file)).equals(await readFile(snapshotPath));
}
