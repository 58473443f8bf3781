import { expect, test } from "vitest";
import { ProxyFetchError } from "../../shell/api/proxyFetch.ts";
import { WeChatPollingPolicy } from "./WeChatPollingPolicy.ts";

test("a server that is down is asked ever more slowly, a quiet one at once", () => {
  const policy = new WeChatPollingPolicy();
  const quiet = new ProxyFetchError("TIMEOUT", "Request timed out");
  const down = new Error("connect ECONNREFUSED");
  const waits = (...errors: Error[]) => errors.map((error) => policy.failed(error));
  // Until the server has answered once, silence may mean that it is not there.
  expect(waits(quiet, down, down, down, down, down, down)).toEqual([
    3000, 6000, 12_000, 24_000, 48_000, 60_000, 60_000,
  ]);
  policy.succeeded();
  expect(waits(quiet, quiet, down, down, quiet, down)).toEqual([250, 250, 3000, 6000, 250, 3000]);
});

test("the server says how long it holds a request open", () => {
  const policy = new WeChatPollingPolicy();
  const limits = [undefined, 90_000, 500, 300_000, "1000"].map((hold) => {
    policy.accept(hold);
    return policy.requestTimeoutMs;
  });
  expect(limits).toEqual([40_000, 95_000, 95_000, 95_000, 95_000]);
});
