import type { CachedStatementDatabase } from "../database/CachedStatementDatabase.ts";

export function schemaVersion(db: CachedStatementDatabase): number {
  return db.one<{ user_version: number }>("PRAGMA user_version").user_version;
}

/** Does a one-time conversion of a file below `version`; work and version are committed together. */
export function upgradeTo(db: CachedStatementDatabase, version: number, work: () => void): void {
  if (schemaVersion(db) >= version) return;
  db.transaction(() => {
    work();
    db.exec(`PRAGMA user_version = ${version}`);
  });
}
