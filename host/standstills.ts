import { log } from "./log.ts";

const LOOK_EVERY_MS = 200;
const NOTICED_MS = 500;
/** Nothing that anybody waits for: the computer has slept. */
const ASLEEP_MS = 60_000;

let latest = "the start";

/** Names what begins now, for whoever looks for the cause when everything stands still. */
export function beginsNow(work: string): void {
  latest = work;
}

/** One thread serves every page, run and file. Logs when something has kept it to itself. */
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
