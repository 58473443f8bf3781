import { execFile } from "node:child_process";
import { setTimeout as wait } from "node:timers/promises";
import { promisify } from "node:util";
import { windowsProgram } from "../../shared/windowsProgram.ts";

const run = promisify(execFile);

/** What a program gets to tidy up after itself. */
const GRACE_MS = 300;

/** Ends a process that leads a group of its own, with all that it has started. */
export async function endProcessTree(pid: number): Promise<void> {
  if (process.platform === "win32") {
    await run(windowsProgram(process.env, "taskkill.exe"), ["/pid", String(pid), "/t", "/f"], {
      windowsHide: true,
    }).catch(() => {});
    return;
  }
  const groups = await groupsBelow(pid);
  for (const group of groups) signalGroup(group, "SIGTERM");
  await wait(GRACE_MS);
  for (const group of groups) signalGroup(group, "SIGKILL");
}

/** Shells with job control, and programs that detach themselves, open further groups. */
async function groupsBelow(pid: number): Promise<Set<number>> {
  const groups = new Set([pid]);
  const found = new Set([pid]);
  // Without `ps` the first group alone must do.
  const { stdout } = await run("ps", ["-A", "-o", "pid=,ppid=,pgid="]).catch(() => ({ stdout: "" }));
  const processes = stdout.split("\n").map((line) => line.trim().split(/\s+/).map(Number));
  for (let size = 0; size < found.size; ) {
    size = found.size;
    for (const [child = 0, parent = 0, group = 0] of processes) {
      if (!found.has(parent) && !groups.has(group)) continue;
      found.add(child);
      groups.add(group);
    }
  }
  return groups;
}

function signalGroup(group: number, signal: NodeJS.Signals): void {
  try {
    process.kill(-group, signal);
  } catch {
    // It has ended by itself.
  }
}
