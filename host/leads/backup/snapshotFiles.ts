import { existsSync, readdirSync } from "node:fs";
import { dirname, join } from "node:path";

export const SNAPSHOT = /^leads-.*\.sqlite$/;

export function snapshotFolder(databasePath: string): string {
  return join(dirname(databasePath), "backups");
}

export function latestSnapshot(databasePath: string): string | null {
  const folder = snapshotFolder(databasePath);
  const names = existsSync(folder) ? readdirSync(folder).filter((name) => SNAPSHOT.test(name)) : [];
  // The names contain the time, so the last in order is the latest.
  const latest = names.sort().at(-1);
  return latest ? join(folder, latest) : null;
}
