// Measures how much processor time the program uses while its window is hidden and nobody works with it, beside a bare
// browser window.
import { type ChildProcess, spawn } from "node:child_process";
import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { findBrowser } from "../desktop/browser/findBrowser.ts";
import { TestHost } from "../e2e/support/TestHost.ts";
import { compare } from "./support/compare.ts";

/** After this time, the program has finished the late parts of its start and cleaned up its memory. */
const SETTLED_MS = 60_000;
const WATCHED_MS = 20_000;
/** The unit of processor times in `/proc` on Linux. */
const TICKS_PER_SECOND = 100;

/** The percentage of one processor core that the process `root` and all processes below it use. */
async function share(root: number): Promise<number> {
  const before = ticksBelow(root);
  const start = performance.now();
  await delay(WATCHED_MS);
  const seconds = (performance.now() - start) / 1000;
  let ticks = 0;
  for (const [pid, now] of ticksBelow(root)) ticks += now - (before.get(pid) ?? 0);
  return (ticks / TICKS_PER_SECOND / seconds) * 100;
}

function ticksBelow(root: number): Map<number, number> {
  const processes = readdirSync("/proc")
    .filter((name) => /^\d+$/.test(name))
    .flatMap((name) => {
      try {
        // Cuts off the process id and the name, which is in brackets and may contain spaces.
        const fields = readFileSync(`/proc/${name}/stat`, "utf8")
          .replace(/^.*\) /s, "")
          .split(" ");
        return [
          { pid: Number(name), parent: Number(fields[1]), ticks: Number(fields[11]) + Number(fields[12]) },
        ];
      } catch {
        return [];
      }
    });
  const found = new Map<number, number>();
  const add = (pid: number): void => {
    found.set(pid, processes.find((each) => each.pid === pid)?.ticks ?? 0);
    for (const each of processes) if (each.parent === pid) add(each.pid);
  };
  add(root);
  return found;
}

const profile = mkdtempSync(join(tmpdir(), "tavo-bench-rest-"));
// Tests normally hide `agent-browser`. Users have it, and the host then starts the headless browser in advance.
const host = await TestHost.start({ window: "headless", env: { TAVOAGENT_AGENT_BROWSER: "" } });
const page = await host.page();
const session = await page.context().newCDPSession(page);
// Closes the window as its own button does, which only hides it.
await session.send("Page.close");
await host.detach();
const bare: ChildProcess = spawn(
  findBrowser() as string,
  [
    "--headless=new",
    ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
    "--no-first-run",
    "--disable-background-networking",
    `--user-data-dir=${profile}`,
    "--app=data:text/html,<title>Static</title><p>Static</p>",
  ],
  { stdio: "ignore" },
);
try {
  await delay(SETTLED_MS);
  await compare({
    name: "percent of a core at rest",
    atMostMore: 1,
    rounds: 3,
    product: () => share(host.pid),
    baseline: () => share(bare.pid as number),
  });
} finally {
  const ended = new Promise((resolve) => bare.once("exit", resolve));
  bare.kill();
  await ended;
  rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
  await host.dispose();
}
