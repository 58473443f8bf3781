import type { CachedStatementDatabase } from "../database/CachedStatementDatabase.ts";

export function schemaVersion(db: CachedStatementDatabase): number {
  return db.one<{ user_version: number }>("PRAGMA user_version").user_version;
}

/** If the file is older than `version`, runs `work` and stores the new version, both in one transaction. */
export function upgradeTo(db: CachedStatementDatabase, version: number, work: () => void): void {
  if (schemaVersion(db) >= version) return;
  db.transaction(() => {
    work();
    db.exec(`PRAGMA user_version = ${version}`);
  });
}
