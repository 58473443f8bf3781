import { existsSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";

const GPU_CRASH_MARKER = "gpu-crash.json";

/** Why a process of the browser has ended. */
export interface ProcessGone {
  reason: string;
  exitCode: number;
}

/**
 * A file that tells the next start that the browser's graphics process has crashed. Only its existence counts; the
 * content is for people who look into the crash.
 */
export class FileGpuCrashMarkerStore {
  readonly path: string;

  constructor(dataDirectory: string) {
    this.path = join(dataDirectory, GPU_CRASH_MARKER);
  }

  consume(): boolean {
    if (!existsSync(this.path)) return false;
    try {
      rmSync(this.path);
    } catch {
      // If the file can't be deleted, the start after this one also goes without graphics acceleration.
    }
    return true;
  }

  record({ reason, exitCode }: ProcessGone): void {
    writeFileSync(this.path, JSON.stringify({ reason, exitCode, at: new Date().toISOString() }));
  }
}
