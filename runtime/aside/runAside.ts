// For whatever foreign input can make slow or endless: it runs beside the program, and can be ended at any moment. This
// file is both ends, and imports nothing of the program, so that the other one starts quickly.
import { type ChildProcess, spawn } from "node:child_process";
import { getCompileCacheDir } from "node:module";
import { fileURLToPath } from "node:url";
import { parentPort, Worker, workerData } from "node:worker_threads";

export interface AsideOptions {
  /** Ends the work. */
  signal?: AbortSignal | undefined;
  /** Work that says nothing for so long is ended, and fails with this message. */
  limit?: { ms: number; message: string };
  /** For work in which no thread can be ended, such as SQLite's. A thread starts sooner. */
  inProcess?: boolean;
}

type Reply = { goesOn: true } | { answer: unknown } | { failure: string };

/**
 * Runs a script that calls `answerAside`. Settles only when the script has ended, and with it its locks and open files.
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
      // Nothing else will come of a process that could not be started.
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
    // Stripping the types anew would take longer than most work does.
    env: { ...process.env, NODE_COMPILE_CACHE: getCompileCacheDir() },
  });
  // A child that ends before it reads this is reported as ended.
  child.send({ input }, () => {});
  return child;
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

/** The whole of the script: does the work for the one input, answers and ends. The work may say that it goes on. */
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
