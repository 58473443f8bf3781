// Runs work on foreign input, such as a file or a search pattern, in a thread or process of its own. If the input makes
// the work slow or endless, the program stays responsive and can end it at any moment. The worker script imports this
// file, too, so it imports nothing of the program: that would delay every start of a worker.
import { type ChildProcess, spawn } from "node:child_process";
import { getCompileCacheDir } from "node:module";
import { fileURLToPath } from "node:url";
import { parentPort, Worker, workerData } from "node:worker_threads";

export interface AsideOptions {
  /** Aborting this signal ends the work. */
  signal?: AbortSignal | undefined;
  /**
   * If the work neither answers nor calls `goesOn` for this long, it is ended and the promise rejects with `message`.
   */
  limit?: { ms: number; message: string };
  /** Runs the work in a child process. A thread starts sooner, but cannot be ended while it is inside SQLite. */
  inProcess?: boolean;
}

type Reply = { goesOn: true } | { answer: unknown } | { failure: string };

/**
 * Runs a script that calls `answerAside`. The promise settles only when the thread or process is gone, so its locks and
 * open files are released by then.
 */
export function runAside<Answer>(
  script: URL,
  input: unknown,
  { signal, limit, inProcess = false }: AsideOptions = {},
): Promise<Answer> {
  return new Promise((resolve, reject) => {
    signal?.throwIfAborted();
    const other = inProcess ? startProcess(script, input) : new Worker(script, { workerData: input });
    let reply: Reply | undefined;
    let problem: unknown;
    const end = (because?: unknown) => {
      problem ??= because;
      if (other instanceof Worker) void other.terminate();
      else other.kill("SIGKILL");
    };
    const stop = () => end(signal?.reason);
    const kill = () => end();
    const timer = limit && setTimeout(() => end(new Error(limit.message)), limit.ms);
    signal?.addEventListener("abort", stop);
    process.on("exit", kill);
    other.on("message", (message: Reply) => {
      if ("goesOn" in message) timer?.refresh();
      else reply = message;
    });
    other.on("error", (error: Error) => {
      problem ??= error;
      // A process that could not be started may never emit "close", so settle now.
      if (!(other instanceof Worker) && other.pid === undefined) settle();
    });
    other.on(other instanceof Worker ? "exit" : "close", settle);

    function settle(code?: number | null, endedBy?: NodeJS.Signals | null): void {
      clearTimeout(timer);
      signal?.removeEventListener("abort", stop);
      process.off("exit", kill);
      if (reply && "answer" in reply) resolve(reply.answer as Answer);
      else if (reply && "failure" in reply) reject(new Error(reply.failure));
      else reject(problem ?? new Error(`The work aside ended with ${endedBy ?? code}`));
    }
  });
}

function startProcess(script: URL, input: unknown): ChildProcess {
  const child = spawn(process.execPath, [fileURLToPath(script), String(process.pid)], {
    stdio: ["ignore", "ignore", "inherit", "ipc"],
    serialization: "advanced",
    windowsHide: true,
    // Without the host's compile cache the child would strip the types of all its modules anew, which takes longer than
    // most of the work itself.
    env: { ...process.env, NODE_COMPILE_CACHE: getCompileCacheDir() },
  });
  // Errors of `send` are ignored: they mean that the child has ended early, and its "close" event reports that.
  child.send({ input }, () => {});
  return child;
}

/**
 * Kills this process once the host is gone. The main thread may be busy inside SQLite at that moment, so this code runs
 * in a thread of its own.
 */
const PARENT_WATCH = `
  const { workerData: parent } = process.getBuiltinModule("node:worker_threads");
  setInterval(() => {
    try {
      process.kill(parent, 0);
      if (process.ppid === parent) return;
    } catch {}
    process.kill(process.pid, "SIGKILL");
  }, 200);`;

/**
 * All that a worker script has to call: does `work` for the one input, sends the answer and ends. Long work calls
 * `goesOn` from time to time, which restarts the time limit of `runAside`.
 */
export function answerAside<Input>(work: (input: Input, goesOn: () => void) => unknown): void {
  if (parentPort) {
    const port = parentPort;
    void answer(workerData, (reply) => port.postMessage(reply));
    return;
  }
  new Worker(PARENT_WATCH, { eval: true, workerData: Number(process.argv[2]) }).unref();
  process.once("message", ({ input }: { input: Input }) =>
    answer(input, (reply) => process.send?.(reply, () => "goesOn" in reply || process.exit())),
  );

  async function answer(input: Input, send: (reply: Reply) => void): Promise<void> {
    try {
      send({ answer: await work(input, () => send({ goesOn: true })) });
    } catch (error) {
      send({ failure: (error as Error).message });
    }
  }
}
