const INTERVAL_MS = 3000;
const AFTER_FAILURE_MS = 5000;

/** The part of an account that a payment can change. */
export type ModelAccountSnapshot =
  | { status: "not-provisioned" }
  | { status: "configured"; totalGranted: number; expiresAt: number; unlimitedQuota: boolean };

export interface ModelAccountUpdate {
  kind: "activated" | "updated";
}

/** What the account has gained between two snapshots; undefined if it has gained nothing. */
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
  /** Called once the account's state before the payment is known. From then on a payment is noticed. */
  onReady(baseline: ModelAccountSnapshot): void;
  /** Called when the account has gained something. The monitor has already stopped. */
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
  /** Counts the stops. A read that began before the last stop is dropped. */
  #run = 0;
  /** Set only while the monitor waits for its next read. */
  #timer: ReturnType<typeof setTimeout> | undefined;

  /** `readSnapshot` may reject with an error that has `retryAfterMs`: the next read then waits that long. */
  constructor(readSnapshot: () => Promise<ModelAccountSnapshot>, options: MonitorOptions) {
    this.#readSnapshot = readSnapshot;
    this.#options = options;
  }

  /** `baseline` is the account's state before the payment. Without it, the first read is taken as that state. */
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
