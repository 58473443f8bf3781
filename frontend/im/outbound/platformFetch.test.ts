import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { OutsideAnswer } from "../../../shared/api/outsideFetch.ts";
import { askPlatform } from "./platformFetch.ts";

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("window", { __TAVOAGENT_CONFIG__: { apiBase: "http://127.0.0.1:1", apiToken: "t" } });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test.each([
  ["has not left for want of a connection is sent again", { isSent: false }, 200, 2],
  ["may have arrived is not sent again", { isSent: true }, "TIMEOUT", 1],
])("a message that %s", async (_, details, expected, requests) => {
  const error = { code: "HTTP_FETCH_ERROR", message: "fetch failed: Connect Timeout Error", details };
  const data: OutsideAnswer = { ok: true, status: 200, statusText: "", headers: {}, body: "" };
  const host = vi
    .fn()
    .mockResolvedValueOnce(Response.json({ success: false, error }))
    .mockResolvedValue(Response.json({ success: true, data }));
  vi.stubGlobal("fetch", host);
  const outcome = askPlatform("https://slack.com/api/chat.postMessage", { method: "POST", body: "{}" }).then(
    ({ status }) => status,
    ({ code }) => code,
  );
  await vi.runAllTimersAsync();
  expect([await outcome, host.mock.calls.length]).toEqual([expected, requests]);
});
