import type { PageStorage } from "../../conversations/storage/pageStorage.ts";
import type { AuthUser } from "../authStore.ts";
import type { ModelAccountSnapshot } from "./ModelAccountUpdateMonitor.ts";

const KEPT_MS = 30 * 60_000;

type Account = Pick<AuthUser, "mainAccountCode" | "loginName">;

/**
 * Keeps the account's state from before the payment page was shown. With it, a payment that arrives after the user has
 * closed that page is noticed when he opens it again.
 */
export class ModelCheckoutBaselineStore {
  readonly #storage: PageStorage;

  /** When the storage refuses an entry, the entry is not kept, and nothing throws. */
  constructor(storage: PageStorage) {
    this.#storage = storage;
  }

  key({ mainAccountCode, loginName }: Account): string {
    return `tavo:model-checkout:${encodeURIComponent(`${mainAccountCode}:${loginName}`)}`;
  }

  read(account: Account, now = Date.now()): ModelAccountSnapshot | undefined {
    return attempt(() => {
      const { at, snapshot } = JSON.parse(this.#storage.getItem(this.key(account)) ?? "{}");
      if (!Number.isFinite(at) || at > now || now - at > KEPT_MS) return undefined;
      const { status, totalGranted, expiresAt, unlimitedQuota } = snapshot;
      if (status === "not-provisioned") return { status };
      const hasNumbers = Number.isFinite(totalGranted) && totalGranted >= 0 && Number.isFinite(expiresAt);
      const isWhole = status === "configured" && hasNumbers && typeof unlimitedQuota === "boolean";
      return isWhole ? { status, totalGranted, expiresAt, unlimitedQuota } : undefined;
    });
  }

  write(account: Account, snapshot: ModelAccountSnapshot, now = Date.now()): void {
    attempt(() => this.#storage.setItem(this.key(account), JSON.stringify({ at: now, snapshot })));
  }

  clear(account: Account): void {
    attempt(() => this.#storage.removeItem(this.key(account)));
  }
}

function attempt<Result>(use: () => Result): Result | undefined {
  try {
    return use();
  } catch {
    return undefined;
  }
}
