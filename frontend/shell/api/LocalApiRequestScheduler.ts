type Priority = "critical" | "normal" | "background";

const criticalPaths = new Set(["/fs/append-text-file", "/fs/write-text-file", "/conversations/index"]);
const backgroundPaths = new Set(["/skills/discover-files", "/update/check"]);

export function requestPriority(path: string): Priority {
  const conversationWrite =
    path.includes("/conversations/") && (path.endsWith("/events") || path.endsWith("/context"));
  if (criticalPaths.has(path) || conversationWrite || path.startsWith("/path/")) return "critical";
  if (backgroundPaths.has(path) || path.startsWith("/diagnostic/")) return "background";
  return "normal";
}

/**
 * Limits how many of the page's requests to the host run at the same time. Requests of the same priority start in the
 * order in which they were made, and one place is always free for critical ones.
 */
export class LocalApiRequestScheduler {
  readonly #queues: Record<Priority, (() => Promise<void>)[]> = { critical: [], normal: [], background: [] };
  readonly #limit: number;
  readonly #limitForOthers: number;
  #running = 0;

  constructor(limit = 4, limitForOthers = 3) {
    this.#limit = limit;
    this.#limitForOthers = limitForOthers;
  }

  schedule<Result>(priority: Priority, run: () => Promise<Result>): Promise<Result> {
    return new Promise<Result>((resolve, reject) => {
      this.#queues[priority].push(() => run().then(resolve, reject));
      this.#drain();
    });
  }

  #drain(): void {
    while (this.#running < this.#limit) {
      const start = this.#next();
      if (!start) return;
      this.#running++;
      void start().finally(() => {
        this.#running--;
        this.#drain();
      });
    }
  }

  #next(): (() => Promise<void>) | undefined {
    const { critical, normal, background } = this.#queues;
    if (critical.length > 0) return critical.shift();
    if (this.#running >= this.#limitForOthers) return undefined;
    return normal.shift() ?? background.shift();
  }
}
