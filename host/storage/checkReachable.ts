import { stat } from "node:fs/promises";
import { dirname, isAbsolute } from "node:path";
import { Failure } from "../../shared/failures/Failure.ts";
import { isInside } from "./isInside.ts";

const PATIENCE_MS = 5000;

// These belong to the process, like the threads that they spare.
/** Whether there was an answer in time, for paths that are being looked at. */
const looks = new Map<string, Promise<boolean>>();
const silentPaths = new Set<string>();

/**
 * Fails when the file system of this path does not answer, like that of a network drive that has gone. To be asked
 * before anything works there: a call without an answer can never be ended, and keeps the host's own thread or one of
 * the few that all files share.
 */
export async function checkReachable(path: unknown): Promise<void> {
  if (typeof path !== "string" || !isAbsolute(path)) return;
  const isKnownSilent = [...silentPaths].some((silent) => isInside(silent, path));
  if (isKnownSilent || !(await (looks.get(path) ?? look(path))))
    throw new Failure("files.unreachable", { path });
}

function look(path: string): Promise<boolean> {
  const answer = new Promise<boolean>((resolve) => {
    const timer = setTimeout(() => {
      resolve(false);
      silentPaths.add(path);
      // Where the silence begins: nothing below it needs a look of its own.
      void checkReachable(dirname(path)).catch(() => {});
    }, PATIENCE_MS);
    const answered = () => {
      clearTimeout(timer);
      looks.delete(path);
      silentPaths.delete(path);
      resolve(true);
    };
    stat(path).then(answered, answered);
  });
  looks.set(path, answer);
  return answer;
}
