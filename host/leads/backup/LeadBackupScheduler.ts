import { resolve } from "node:path";
import { log } from "../../log.ts";
import { LeadBackupService, type WhenFree } from "./LeadBackupService.ts";

const FIRST_RETRY_MS = 60_000;
/** The user is told after this many failed backups. No virus scanner or sync program locks a file for that long. */
const FAILURES_BEFORE_TELLING = 3;

/** Backs up the lead database whenever a backup is due, from `start` to `stop`. */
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

  /** A backup that is running finishes its file work, but schedules no further one. */
  stop(): void {
    clearTimeout(this.#timer);
    this.#service = undefined;
  }

  async #runCycle(service: LeadBackupService, earlierFailures: number): Promise<void> {
    const failures = (await check(service)) ? 0 : earlierFailures + 1;
    if (failures === FAILURES_BEFORE_TELLING) this.#tellOfFailure();
    // After a failure the backup is still due. The growing delay keeps it from filling a full disk again every second.
    const delay = failures > 0 ? FIRST_RETRY_MS * 2 ** (failures - 1) : await service.delayUntilDue();
    if (this.#service !== service) return;
    // The limit also protects against a manifest dated far in the future: `setTimeout` fires at once for a delay of
    // more than 25 days.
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
