import { execFile } from "node:child_process";
import { dirname, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { promisify } from "node:util";
import { windowsProgram } from "../../shared/windowsProgram.ts";

const run = promisify(execFile);

/** The time that a program has to tidy up before it is ended by force. */
const GRACE_MS = 300;

/** A bash on Windows. It has process ids of its own, which differ from those of Windows. */
export interface WindowsShell {
  program: string;
  /**
   * The id that bash itself gives its process; Windows has another one for it. NaN while bash has not printed it yet.
   */
  id: number;
}

interface RunningProcess {
  id: number;
  parent: number;
  group: number;
}

/** Ends a process that leads a group of its own, with all that it has started. */
export async function endProcessTree(pid: number, shell?: WindowsShell): Promise<void> {
  if (process.platform === "win32") {
    const pids = [pid, ...(shell ? await windowsIdsBelow(shell) : [])];
    const args = pids.flatMap((id) => ["/pid", String(id)]);
    await run(windowsProgram(process.env, "taskkill.exe"), [...args, "/t", "/f"], {
      windowsHide: true,
    }).catch(() => {});
    return;
  }
  // If there is no `ps`, only the process's own group can be ended.
  const { stdout } = await run("ps", ["-A", "-o", "pid=,ppid=,pgid="]).catch(() => ({ stdout: "" }));
  const processes = stdout.split("\n").map((line) => {
    const [id = 0, parent = 0, group = 0] = line.trim().split(/\s+/).map(Number);
    return { id, parent, group };
  });
  const groups = new Set([pid, ...treeOf(pid, processes).map(({ group }) => group)]);
  for (const group of groups) signalGroup(group, "SIGTERM");
  await wait(GRACE_MS);
  for (const group of groups) signalGroup(group, "SIGKILL");
}

/**
 * Finds all that a process has started, also in other process groups: shells with job control and programs that detach
 * themselves open new ones.
 */
function treeOf<Process extends RunningProcess>(root: number, processes: Process[]): Process[] {
  const groups = new Set([root]);
  const tree = new Map<number, Process>();
  for (let size = -1; size < tree.size; ) {
    size = tree.size;
    for (const each of processes) {
      if (each.parent !== root && !tree.has(each.parent) && !groups.has(each.group)) continue;
      tree.set(each.id, each);
      groups.add(each.group);
    }
  }
  return [...tree.values()];
}

function signalGroup(group: number, signal: NodeJS.Signals): void {
  try {
    process.kill(-group, signal);
  } catch {
    // The process group has already ended, so there is nothing to signal.
  }
}

/**
 * The Windows ids of all that a bash has started. Windows finds a program only through a parent that is still running,
 * and in a bash the parents often end at once. The `ps` of that bash knows more.
 */
async function windowsIdsBelow({ program, id }: WindowsShell): Promise<number[]> {
  const folder = dirname(program);
  // In Git for Windows, `bin/bash.exe` is only a launcher. The programs, such as `ps`, lie in `usr/bin`.
  for (const place of [folder, join(folder, "..", "usr", "bin")]) {
    const answer = await run(join(place, "ps.exe"), ["-a"], { windowsHide: true }).catch(() => undefined);
    if (answer) return windowsIdsOf(id, answer.stdout);
  }
  return [];
}

/**
 * `list` is the output of `ps` in a Windows bash, with the columns PID, PPID, PGID and WINPID. A letter for the state
 * may stand before them.
 */
export function windowsIdsOf(root: number, list: string): number[] {
  const rows = [...list.matchAll(/^[A-Z]?\s*(\d+)\s+(\d+)\s+(\d+)\s+(\d+)\s/gm)];
  const processes = rows.map((row) => {
    const [, id = 0, parent = 0, group = 0, windowsId = 0] = row.map(Number);
    return { id, parent, group, windowsId };
  });
  return treeOf(root, processes).map(({ windowsId }) => windowsId);
}
