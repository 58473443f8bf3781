// Plain JavaScript, because the build scripts use it too, and they must run on any version of Node.js.
import { rename } from "node:fs/promises";
import { setTimeout as delay } from "node:timers/promises";

/**
 * Renames a file or folder, and tries again for a while on Windows, where a virus scanner may have locked what was just
 * written.
 */
export async function renameWhenFree(from, to) {
  for (let tries = 1; ; tries++) {
    try {
      return await rename(from, to);
    } catch (error) {
      const isHeld = ["EPERM", "EACCES", "EBUSY"].includes(error.code);
      if (process.platform !== "win32" || !isHeld || tries === 20) throw error;
      await delay(100 * tries);
    }
  }
}
