/*
 * Commands that put a whole file in place through `replaceFile`, from a given text or from a
 * backup copy. Unfit arguments are refused before any file is touched, and a failing replacement
 * gets an error code of its own.
 */
import { isAbsolute } from "node:path";
import { replaceFile } from "../../runtime/files/atomicFile.ts";
import { readRegularFile } from "../../runtime/files/regularFiles.ts";
import { ApiFailure, failingAs } from "../api/ApiFailure.ts";
import type { Commands } from "../api/CommandRegistry.ts";

export const fileCommands: Commands = {
  atomic_write_text: async ({ path, content }) => {
    // An empty text passes, so a file can be emptied. A number passes too, and fails below as
    // ATOMIC_WRITE_ERROR.
    if (!path || content === undefined || content === null) {
      throw new ApiFailure("INVALID_ARGS", "path and content required");
    }
    await failingAs("ATOMIC_WRITE_ERROR", () => {
      if (typeof content !== "string") throw new Error("content must be a text");
      return replaceFile(path as string, content);
    });
    return { ok: true };
  },

  /** Replaces the file `target` by the content of its backup copy. */
  restore_from_backup: async ({ target, backup }) => {
    if (!isAbsolutePath(target) || !isAbsolutePath(backup)) {
      throw new ApiFailure("INVALID_ARGS", "target and backup must be absolute paths");
    }
    // The backup is read to its end before the replacement starts, so an unreadable one leaves the
    // target as it was.
    await failingAs("RESTORE_ERROR", async () => replaceFile(target, await readRegularFile(backup)));
    return { ok: true };
  },
};

function isAbsolutePath(path: unknown): path is string {
  return typeof path === "string" && isAbsolute(path);
}
