import { resolve } from "node:path";
import { log } from "../../log.ts";
import { LeadBackupService, type WhenFree } from "./LeadBackupService.ts";

const FIRST_RETRY_MS = 60_000;
/** A virus scanner or a sync program holds a file for less long. */
const FAILURES_BEFORE_TELLING = 3;

/** Runs the snapshot check whenever it is due, from `start` to `stop`. */
export class LeadBackupScheduler {
  #service: LeadBackupService | undefined;
  #timer: NodeJS.Timeout | undefined;
  readonly #tellOfFailure: () => unknown;

  constructor(tellOfFailure: () => unknown = () => {}) {
    this.#tellOfFailure = tellOfFailure;
  }

  start(databasePath: string, whenFree?: WhenFree): void {
    if (this.#service?.databasePath === resolve(databasePath)) return;
    this.stop();
    this.#service = new LeadBackupService({ databasePath, whenFree });
    void this.#runCycle(this.#service, 0);
  }

  /** An attempt under way finishes its file work, and leads to no other. */
  stop(): void {
    clearTimeout(this.#timer);
    this.#service = undefined;
  }

  async #runCycle(service: LeadBackupService, earlierFailures: number): Promise<void> {
    const failures = (await check(service)) ? 0 : earlierFailures + 1;
    if (failures === FAILURES_BEFORE_TELLING) this.#tellOfFailure();
    // A failed check is still due, but a full disk is no better off for being filled again every second.
    const delay = failures > 0 ? FIRST_RETRY_MS * 2 ** (failures - 1) : await service.delayUntilDue();
    if (this.#service !== service) return;
    // The bound also holds off a manifest from the far future: a timer beyond 25 days would fire at once.
    this.#timer = setTimeout(
      () => this.#runCycle(service, failures),
      Math.min(delay, service.intervalMs),
    ).unref();
  }
}

async function check(service: LeadBackupService): Promise<boolean> {
  try {
    const { status, backupPath } = await service.runIfDue();
    if (status === "created") log("lead-backup", `Created ${backupPath}`);
    return status !== "source-missing";
  } catch (error) {
    log("lead-backup", "Automatic backup failed:", error);
    return false;
  }
}
