// SQLite cannot be interrupted from Node, not even in a worker thread. So a statement that takes long, or may
// never end, runs in a process of its own, which can be killed. This file is both ends, and imports nothing of
// the program, so that the child starts quickly.
import { spawn } from "node:child_process";
import { getCompileCacheDir } from "node:module";
import { fileURLToPath } from "node:url";
import { Worker } from "node:worker_threads";

type Reply<Answer> = { answer: Answer } | { failure: string };

/**
 * Runs a script that calls `answerParent`. Settles only when the child has ended, and with it its locks and open
 * files; `signal` kills it.
 */
export function runInChild<Answer>(script: URL, input: unknown, signal?: AbortSignal): Promise<Answer> {
  return new Promise((resolve, reject) => {
    signal?.throwIfAborted();
    const child = spawn(process.execPath, [fileURLToPath(script), String(process.pid)], {
      stdio: ["ignore", "ignore", "inherit", "ipc"],
      serialization: "advanced",
      windowsHide: true,
      // Stripping the types anew would take longer than most statements.
      env: { ...process.env, NODE_COMPILE_CACHE: getCompileCacheDir() },
    });
    const kill = () => child.kill("SIGKILL");
    signal?.addEventListener("abort", kill);
    process.on("exit", kill);
    let reply: Reply<Answer> | undefined;
    child.on("message", (message) => {
      reply = message as Reply<Answer>;
    });
    child.on("error", reject);
    child.on("close", (code, endedBy) => {
      signal?.removeEventListener("abort", kill);
      process.off("exit", kill);
      if (!reply) reject(signal?.reason ?? new Error(`The database process ended with ${endedBy ?? code}`));
      else if ("failure" in reply) reject(new Error(reply.failure));
      else resolve(reply.answer);
    });
    // A child that ends before it reads this is reported above.
    child.send({ input }, () => {});
  });
}

/** The main thread may be deep in SQLite when the host is killed, so another one looks out for that. */
const PARENT_WATCH = `
  const { workerData: parent } = process.getBuiltinModule("node:worker_threads");
  setInterval(() => {
    try {
      process.kill(parent, 0);
      if (process.ppid === parent) return;
    } catch {}
    process.kill(process.pid, "SIGKILL");
  }, 200);`;

/** The whole of a child's script: does the work for the one input, answers and ends. */
export function answerParent<Input>(work: (input: Input) => unknown): void {
  new Worker(PARENT_WATCH, { eval: true, workerData: Number(process.argv[2]) }).unref();
  process.once("message", async ({ input }: { input: Input }) => {
    let reply: Reply<unknown>;
    try {
      reply = { answer: await work(input) };
    } catch (error) {
      reply = { failure: (error as Error).message };
    }
    process.send?.(reply, () => process.exit());
  });
}
