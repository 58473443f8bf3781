const INTERVAL_MS = 3000;
const AFTER_FAILURE_MS = 5000;

/** What a payment changes about an account. */
export type ModelAccountSnapshot =
  | { status: "not-provisioned" }
  | { status: "configured"; totalGranted: number; expiresAt: number; unlimitedQuota: boolean };

export interface ModelAccountUpdate {
  kind: "activated" | "updated";
}

/** Nothing unless the account has gained. */
export function detectModelAccountUpdate(
  before: ModelAccountSnapshot,
  after: ModelAccountSnapshot,
): ModelAccountUpdate | undefined {
  if (after.status !== "configured") return undefined;
  if (before.status === "not-provisioned") return { kind: "activated" };
  const endOf = (expiresAt: number) => (expiresAt > 0 ? expiresAt : Number.POSITIVE_INFINITY);
  const hasGained =
    after.totalGranted > before.totalGranted ||
    endOf(after.expiresAt) > endOf(before.expiresAt) ||
    (after.unlimitedQuota && !before.unlimitedQuota);
  return hasGained ? { kind: "updated" } : undefined;
}

interface MonitorOptions {
  intervalMs?: number;
  /** From now on a payment would be noticed. */
  onReady(baseline: ModelAccountSnapshot): void;
  /** The monitor has stopped by then. */
  onUpdated(update: ModelAccountUpdate): void;
  onError(error: unknown): void;
  onChecked?(): void;
}

/** The payment page does not tell of a payment, so the account itself is watched. */
export class ModelAccountUpdateMonitor {
  readonly #readSnapshot: () => Promise<ModelAccountSnapshot>;
  readonly #options: MonitorOptions;
  #baseline: ModelAccountSnapshot | undefined;
  #isReady = false;
  /** Raised by every stop: a read that began before it is dropped. */
  #run = 0;
  /** Set only between two reads. */
  #timer: ReturnType<typeof setTimeout> | undefined;

  /** A failure of `readSnapshot` may carry `retryAfterMs`. */
  constructor(readSnapshot: () => Promise<ModelAccountSnapshot>, options: MonitorOptions) {
    this.#readSnapshot = readSnapshot;
    this.#options = options;
  }

  /** Without a baseline the first read becomes it. */
  start(baseline?: ModelAccountSnapshot): void {
    this.stop();
    this.#baseline = baseline;
    this.#isReady = false;
    void this.#poll();
  }

  stop(): void {
    this.#run++;
    this.#cancelTimer();
  }

  checkNow(): void {
    if (this.#timer !== undefined) void this.#poll();
  }

  async #poll(): Promise<void> {
    this.#cancelTimer();
    const run = this.#run;
    let { intervalMs: delay = INTERVAL_MS } = this.#options;
    try {
      const snapshot = await this.#readSnapshot();
      if (run === this.#run) this.#compare(snapshot);
    } catch (error) {
      const asked = (error as { retryAfterMs?: number } | undefined)?.retryAfterMs ?? 0;
      delay = Math.max(delay, asked > 0 ? asked : AFTER_FAILURE_MS);
      if (run === this.#run) this.#options.onError(error);
    }
    if (run === this.#run) this.#timer = setTimeout(() => void this.#poll(), delay);
  }

  #compare(snapshot: ModelAccountSnapshot): void {
    this.#baseline ??= snapshot;
    const update = detectModelAccountUpdate(this.#baseline, snapshot);
    if (update) {
      this.stop();
      this.#options.onUpdated(update);
      return;
    }
    if (!this.#isReady) this.#options.onReady(this.#baseline);
    this.#isReady = true;
    this.#options.onChecked?.();
  }

  #cancelTimer(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }
}
