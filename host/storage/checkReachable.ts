import { stat } from "node:fs/promises";
import { dirname, isAbsolute } from "node:path";
import { withinLimit } from "../../desktop/system/withinLimit.ts";
import { Failure } from "../../shared/failures/Failure.ts";
import { isInside } from "./isInside.ts";

const PATIENCE_MS = 5000;

// The whole process shares what it knows of silent drives, since they block the threads that all its work on files
// needs.
/** Checks that are under way, by path. Each tells what lies there, or "silence" when no answer came in time. */
const looks = new Map<string, Promise<"folder" | "other" | "silence">>();
const silentPaths = new Set<string>();

/**
 * Fails when the path's drive does not answer, such as a network drive that has gone. Call it before any other work on
 * the path: a file call without an answer can never be ended, and blocks the host's main thread or one of its few
 * threads for files. Tells whether a folder lies at the path.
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
    // Checks the parent folders as well, up to the topmost one that does not answer. Every path below that one then
    // fails at once, without a check of its own.
    void checkReachable(dirname(path)).catch(() => {});
    return "silence" as const;
  });
  looks.set(path, answer);
  return answer;
}
