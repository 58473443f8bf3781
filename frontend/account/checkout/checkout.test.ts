/*
 * Pins down the timing and comparison rules that a checkout relies on. Pairs of account snapshots
 * show which changes count as a payment, and a scripted series of answers drives the monitor on a
 * fake clock. A `Map` in place of browser storage shows when a stored baseline is still accepted.
 * The last table feeds the same `Retry-After` header to two functions that differ in their lower
 * limit.
 */
import { afterEach, expect, test, vi } from "vitest";
import { parseRetryAfter, retryDelay } from "../hosted/retryAfter.ts";
import {
  detectModelAccountUpdate,
  type ModelAccountSnapshot,
  ModelAccountUpdateMonitor,
} from "./ModelAccountUpdateMonitor.ts";
import { ModelCheckoutBaselineStore } from "./ModelCheckoutBaselineStore.ts";

// Without this, the fake clock of the monitor test would stay in force for the tests after it.
afterEach(() => vi.useRealTimers());

const none: ModelAccountSnapshot = { status: "not-provisioned" };
const plan = (details = {}): ModelAccountSnapshot => ({
  status: "configured",
  totalGranted: 100,
  expiresAt: 5000,
  unlimitedQuota: false,
  ...details,
});

// Only a gain counts: more granted, a later or removed expiry, or no limit. An `expiresAt` of 0 or
// -1 means no expiry, so going from -1 to 5000 is a loss.
test.each([
  ["activated", none, plan(), "activated"],
  ["topped up", plan(), plan({ totalGranted: 101 }), "updated"],
  ["no longer expiring", plan(), plan({ expiresAt: 0 }), "updated"],
  ["unlimited", plan(), plan({ unlimitedQuota: true }), "updated"],
  ["expiring from now on", plan({ expiresAt: -1 }), plan(), undefined],
  ["cut", plan(), plan({ totalGranted: 99, expiresAt: 4000 }), undefined],
  ["closed", plan(), none, undefined],
])("an account that is %s", (_, before, after, kind) => {
  expect(detectModelAccountUpdate(before, after)?.kind).toBe(kind);
});

test("the monitor reads every 3 s, slower after failures, and stops at a payment", async () => {
  vi.useFakeTimers({ now: 0 });
  const refusal = (retryAfterMs?: number) => Object.assign(new Error("no"), { retryAfterMs });
  // The first failure names no wait and costs 5 s. The second asks for 20 s, so 8000 leads to
  // 28000. The third asks for 1 s, but the usual 3 s still apply: 28000 leads to 31000.
  const answers = [refusal(), plan(), refusal(20_000), refusal(1000), plan(), plan({ totalGranted: 200 })];
  const events: string[] = [];
  const note = (event: string) => () => events.push(`${Date.now()} ${event}`);
  const monitor = new ModelAccountUpdateMonitor(
    async () => {
      const answer = answers.shift() ?? none;
      if (answer instanceof Error) throw answer;
      return answer;
    },
    {
      onReady: note("ready"),
      onChecked: note("checked"),
      onError: note("error"),
      onUpdated: note("updated"),
    },
  );
  // No baseline is passed, so the first successful read, at 5000, supplies it and reports "ready".
  monitor.start();
  // A read is on its way.
  monitor.checkNow();
  // Runs far past the last expected event, so that a read after the payment would add an entry to
  // the list.
  await vi.advanceTimersByTimeAsync(100_000);
  expect(events).toEqual([
    "0 error",
    "5000 ready",
    "5000 checked",
    "8000 error",
    "28000 error",
    "31000 checked",
    "34000 updated",
  ]);
});

test("a baseline is kept for half an hour, for its own account", () => {
  const items = new Map<string, string>();
  const store = new ModelCheckoutBaselineStore({
    getItem: (key) => items.get(key) ?? null,
    setItem: (key, value) => items.set(key, value),
    removeItem: (key) => items.delete(key),
  });
  const account = { mainAccountCode: "A1", loginName: "ann" };
  store.write(account, plan(), 1000);
  // Written at 1000, the entry is valid through 1000 + 1,800,000 = 1,801,000. A time before the
  // writing is refused too, yet that read leaves the entry in place for the next one.
  const times = [999, 1000, 1_801_000, 1_801_001];
  expect(times.map((now) => store.read(account, now))).toEqual([undefined, plan(), plan(), undefined]);
  expect(store.read({ ...account, loginName: "bob" }, 1000)).toBeUndefined();
  // A grant that is text instead of a number must not come back as a baseline.
  store.write(account, plan({ totalGranted: "100" }), 1000);
  expect(store.read(account, 1000)).toBeUndefined();
});

// The clock stands at 60,000 ms, so the date 00:01:10 is 10 s ahead and 00:00:10 has passed. Only
// "0" separates the two functions: the second raises it to 1000.
test.each([
  [null, 15_000, 15_000],
  ["120", 120_000, 120_000],
  ["0", 0, 1000],
  ["Thu, 01 Jan 1970 00:01:10 GMT", 10_000, 10_000],
  ["Thu, 01 Jan 1970 00:00:10 GMT", 1000, 1000],
  ["soon", 15_000, 15_000],
])("Retry-After: %s", (header, forUsage, forConfiguration) => {
  expect([parseRetryAfter(header, 60_000), retryDelay(header, 60_000)]).toEqual([forUsage, forConfiguration]);
});
