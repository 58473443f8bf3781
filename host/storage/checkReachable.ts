import { stat } from "node:fs/promises";
import { dirname, isAbsolute } from "node:path";
import { withinLimit } from "../../desktop/system/withinLimit.ts";
import { Failure } from "../../shared/failures/Failure.ts";
import { isInside } from "./isInside.ts";

const PATIENCE_MS = 5000;

// These belong to the process, like the threads that they spare.
/** What lies at the paths that are being looked at; "silence" when no answer came in time. */
const looks = new Map<string, Promise<"folder" | "other" | "silence">>();
const silentPaths = new Set<string>();

/**
 * Fails when the file system of this path does not answer, like that of a network drive that has gone. To be asked
 * before anything works there: a call without an answer can never be ended, and keeps the host's own thread or one of
 * the few that all files share. Tells whether a folder lies there.
 */
export async function checkReachable(path: unknown): Promise<boolean> {
  if (typeof path !== "string" || !isAbsolute(path)) return false;
  const isKnownSilent = [...silentPaths].some((silent) => isInside(silent, path));
  const found = isKnownSilent ? "silence" : await (looks.get(path) ?? look(path));
  if (found === "silence") throw new Failure("files.unreachable", { path });
  return found === "folder";
}

function look(path: string): Promise<"folder" | "other" | "silence"> {
  const found = stat(path)
    .then(
      (entry) => (entry.isDirectory() ? "folder" : "other"),
      () => "other" as const,
    )
    .finally(() => {
      looks.delete(path);
      silentPaths.delete(path);
    });
  const answer = withinLimit(found, PATIENCE_MS, "No answer").catch(() => {
    silentPaths.add(path);
    // Where the silence begins: nothing below it needs a look of its own.
    void checkReachable(dirname(path)).catch(() => {});
    return "silence" as const;
  });
  looks.set(path, answer);
  return answer;
}
