import { log } from "./log.ts";

const LOOK_EVERY_MS = 200;
const NOTICED_MS = 500;
/** A longer pause in which the host did no work means that the computer was asleep. It is not logged. */
const ASLEEP_MS = 60_000;

let latest = "the start";

/** Call it when a request or a task begins. When the host stands still, the log names the one that began last. */
export function beginsNow(work: string): void {
  latest = work;
}

/** Logs when something has blocked the host's main thread, which serves every page, run and file. */
export function watchStandstills(): void {
  let before = performance.now();
  let usageBefore = process.threadCpuUsage();
  setInterval(() => {
    const now = performance.now();
    const { user, system } = process.threadCpuUsage(usageBefore);
    const stood = Math.round(now - before - LOOK_EVERY_MS);
    const worked = Math.round((user + system) / 1_000);
    before = now;
    usageBefore = process.threadCpuUsage();
    if (stood < NOTICED_MS || (stood > ASLEEP_MS && worked < NOTICED_MS)) return;
    log(
      "standstill",
      `Nothing else ran for ${stood} ms, ${worked} ms of them at work; begun last: ${latest}`,
    );
  }, LOOK_EVERY_MS).unref();
}
