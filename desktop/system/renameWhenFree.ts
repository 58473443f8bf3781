import { rename } from "node:fs/promises";
import { setTimeout as delay } from "node:timers/promises";

/** On Windows a virus scanner holds what has just been written, and nothing that it holds can be renamed. */
export async function renameWhenFree(from: string, to: string): Promise<void> {
  for (let tries = 1; ; tries++) {
    try {
      return await rename(from, to);
    } catch (error) {
      const isHeld = ["EPERM", "EACCES", "EBUSY"].includes((error as NodeJS.ErrnoException).code ?? "");
      if (process.platform !== "win32" || !isHeld || tries === 20) throw error;
      await delay(100 * tries);
    }
  }
}
