/*
 * Simulates a minute without network and checks when a message is repeated. The stubbed host
 * reports whether the failed request had left: if not, the message must get through in the end,
 * otherwise it must go out exactly once.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { OutsideAnswer } from "../../../shared/api/outsideFetch.ts";
import { DingtalkAdapter } from "./DingtalkAdapter.ts";
import { askPlatform } from "./platformFetch.ts";

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("window", { __TAVOAGENT_CONFIG__: { apiBase: "http://127.0.0.1:1", apiToken: "t" } });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const toApi = () => askPlatform("https://slack.com/api/chat.postMessage", { method: "POST", body: "{}" });
const toWebhook = () =>
  new DingtalkAdapter().sendMessage("https://oapi.dingtalk.com/robot/send", { content: "{}" });

test.each([
  ["an API", "is sent again until it has left", { isSent: false }, toApi],
  ["a webhook", "is sent again until it has left", { isSent: false }, toWebhook],
  ["an API", "is sent once when it may have arrived", { isSent: true }, toApi],
  ["a webhook", "is sent once when it may have arrived", { isSent: true }, toWebhook],
])("while there is no network for a minute, a message to %s %s", async (_, __, details, send) => {
  // The waits in platformFetch.ts put the API attempts at 0, 1, 4, 12, 32 and 72 seconds, so only
  // the last one finds the network back.
  const back = Date.now() + 60_000;
  const error = { code: "HTTP_FETCH_ERROR", message: "fetch failed: Connect Timeout Error", details };
  const data: OutsideAnswer = { ok: true, status: 200, statusText: "", headers: {}, body: "" };
  const host = vi.fn(async () =>
    Response.json(Date.now() < back ? { success: false, error } : { success: true, data }),
  );
  vi.stubGlobal("fetch", host);
  // Both outcomes are handled before the clock moves, so a rejection during the timers is not
  // reported as unhandled.
  const outcome = send().then(
    () => "sent",
    () => "unconfirmed",
  );
  await vi.runAllTimersAsync();
  expect(await outcome).toBe(details.isSent ? "unconfirmed" : "sent");
  if (details.isSent) expect(host).toHaveBeenCalledOnce();
});
