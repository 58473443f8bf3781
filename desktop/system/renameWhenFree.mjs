// Plain JavaScript, because the build scripts use it too, and those run on whatever Node.js the user has.
import { rename } from "node:fs/promises";
import { setTimeout as delay } from "node:timers/promises";

/** Renames a file or folder. Windows refuses this while a virus scanner reads what is new, so it is tried again. */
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
