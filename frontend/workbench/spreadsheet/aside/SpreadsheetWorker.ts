import { UnreadableWorkbook } from "../../../../shared/workbook/OfficePackage.ts";
import type { Answer, Call, Rows } from "./messages.ts";
import type { Tasks } from "./worker.ts";

interface Waiting {
  tables: Rows[];
  resolve(result: never): void;
  reject(error: Error): void;
}

/**
 * Reads and writes one spreadsheet file in a web worker. With a long list that takes seconds, in which the page would
 * freeze: the user could not even type into the chat.
 */
export class SpreadsheetWorker {
  readonly #worker = new Worker(new URL("./worker.ts", import.meta.url), { type: "module" });
  readonly #waiting = new Map<number, Waiting>();
  #lastCall = 0;

  constructor() {
    this.#worker.addEventListener("message", ({ data }: MessageEvent<Answer>) => this.#take(data));
    this.#worker.addEventListener("error", ({ message }) => this.#fail(message));
  }

  call<Name extends keyof Tasks>(
    task: Name,
    input?: Parameters<Tasks[Name]>[0],
    transfer: Transferable[] = [],
  ): Promise<Awaited<ReturnType<Tasks[Name]>>> {
    const call = ++this.#lastCall;
    return new Promise((resolve, reject) => {
      this.#waiting.set(call, { tables: [], resolve, reject });
      this.#worker.postMessage({ call, task, input } satisfies Call<keyof Tasks>, transfer);
    });
  }

  end(): void {
    this.#worker.terminate();
    this.#fail("The file is no longer open");
  }

  #fail(message: string): void {
    for (const { reject } of this.#waiting.values()) reject(new Error(message));
    this.#waiting.clear();
  }

  #take(answer: Answer): void {
    const waiting = this.#waiting.get(answer.call);
    if (!waiting) return;
    const { tables, resolve, reject } = waiting;
    if ("rows" in answer) {
      tables[answer.table] = Object.assign(tables[answer.table] ?? {}, answer.rows);
      return;
    }
    this.#waiting.delete(answer.call);
    if ("failure" in answer) {
      const { text, reason } = answer.failure;
      reject(reason ? new UnreadableWorkbook(reason, text) : new Error(text));
    } else resolve({ ...(answer.result as object), tables } as never);
  }
}
