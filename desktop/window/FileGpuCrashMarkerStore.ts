import { existsSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";

const GPU_CRASH_MARKER = "gpu-crash.json";

/** Why a process of the browser has ended. */
export interface ProcessGone {
  reason: string;
  exitCode: number;
}

/** Tells the next start that the graphics process has crashed. Its content is for whoever looks into the matter. */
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
      // Then the next start does without acceleration too.
    }
    return true;
  }

  record({ reason, exitCode }: ProcessGone): void {
    writeFileSync(this.path, JSON.stringify({ reason, exitCode, at: new Date().toISOString() }));
  }
}
