// Plain JavaScript, since the scripts use it too, on whatever Node.js the user has.
import { rename } from "node:fs/promises";
import { setTimeout as delay } from "node:timers/promises";

/** On Windows a virus scanner holds what has just been written, and nothing that it holds can be renamed. */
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
