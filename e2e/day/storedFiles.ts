import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { basename, dirname, join, relative } from "node:path";

/** What a full disk, a power cut or a slip of the hand leaves of a file. */
export const DAMAGES: Record<string, (content: Buffer) => Buffer> = {
  "no bytes": () => Buffer.alloc(0),
  "their first half": (content) => content.subarray(0, content.length / 2),
  "other bytes": () => Buffer.from(Array.from({ length: 300 }, (_, place) => (place * 73 + 11) % 256)),
  "another shape": (content) => Buffer.from(String(content).trimStart().startsWith("[") ? "{}" : "[]"),
  null: () => Buffer.from("null"),
};

/** The browser's own files, locks and logs. */
const NOT_OURS = /^data\/(window|views|logs|\.agent-browser)\/|\.lock$|-wal$|-shm$/;
/** Made anew from other files or servers, or of one value that is asked for again. */
const RECOMPUTED =
  /(index|_index|log|schema)\.md$|(usage|memory-review|owed-reviews|mail-list-cache|backups\/manifest|wiki-config|wiki-root-layout|legacy-upgrade-report|notification-permission|webhook-receiver|agent-browser)(\.json)?$|second-start\.key$/;

/** Puts the damage into all files that the program keeps in a home folder, and gives them with it. */
export function damageAll(home: string, damage: (content: Buffer) => Buffer): Map<string, Buffer> {
  const files = new Map<string, Buffer>();
  for (const entry of readdirSync(home, { recursive: true, withFileTypes: true })) {
    const path = join(entry.parentPath, entry.name);
    const name = relative(home, path).replaceAll("\\", "/");
    if (!entry.isFile() || !/^(data|\.tavo)\//.test(name) || NOT_OURS.test(name)) continue;
    const damaged = damage(readFileSync(path));
    writeFileSync(path, damaged);
    if (!RECOMPUTED.test(name)) files.set(path, damaged);
  }
  return files;
}

/** The file itself, with what was added to it, or a copy beside it still holds the damaged content. */
export function isKept(path: string, damaged: Buffer): boolean {
  return readdirSync(dirname(path))
    .filter((name) => name.startsWith(basename(path)))
    .some((name) =>
      readFileSync(join(dirname(path), name))
        .subarray(0, damaged.length)
        .equals(damaged),
    );
}
