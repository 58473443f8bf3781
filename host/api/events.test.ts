/*
 * Reads event streams through a real HTTP server, as a page would. The tests share one server and
 * one event service, so each stream has to be gone before the next row starts: its wait for
 * exactly one subscriber counts on that.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { until } from "../../e2e/support/TestHost.ts";
import { eventRoutes } from "./eventRoutes.ts";
import { LocalPort } from "./LocalPort.ts";
import { RealtimeEventService } from "./RealtimeEventService.ts";
import { createTokenCheck } from "./requestChecks.ts";
import { startHttpServer } from "./server.ts";

const events = new RealtimeEventService();
let port: LocalPort;
beforeAll(async () => {
  // Port 0 lets the system pick a free port, which the requests then read from `port.number`.
  port = await LocalPort.take(0, "127.0.0.1");
  const isToken = createTokenCheck("right");
  await startHttpServer({ port, isToken, pageOrigins: [], routes: [eventRoutes(events, isToken)] });
});
afterAll(() => port.release());

const open = (query: string, signal?: AbortSignal) =>
  fetch(`http://127.0.0.1:${port.number}/api/v1/events/stream?${query}`, {
    headers: { "X-TavoAgent-Token": "right" },
    signal: signal ?? null,
  });

// A repeated `events` is parsed into an array, not a string, so it brings every event, just as a
// list of blank names does.
test.each([
  ["", ["fs:change", "im", "last"]],
  ["events=*", ["fs:change", "im", "last"]],
  ["events=%20,,", ["fs:change", "im", "last"]],
  ["events=im&events=last", ["fs:change", "im", "last"]],
  ["events=im,%20last&token=right", ["im", "last"]],
])("a stream asked with %j greets, then brings its events in order", async (query, names) => {
  const stop = new AbortController();
  const stream = (await open(query, stop.signal)).body?.pipeThrough(new TextDecoderStream());
  await until(() => events.size === 1);
  // A line break would end the `event:` line early, so the name has to arrive without it. The one
  // in the payload survives as a JSON escape.
  events.publish("fs:\nchange", { path: "价格\n" });
  events.publish("im", undefined);
  events.publish("last", 1);
  let text = "";
  for await (const piece of stream ?? []) {
    text += piece;
    // The stream stays open by itself, so reading ends at the event that every row expects.
    if (text.includes("event: last")) break;
  }
  expect(
    [...text.matchAll(/^event: (.*)\ndata: (.*)\n\n/gm)].map(([, name, data]) => [
      name,
      JSON.parse(data ?? ""),
    ]),
  ).toEqual([
    ["ready", { ok: true }],
    ...[
      ["fs:change", { path: "价格\n" }],
      ["im", null],
      ["last", 1],
    ].filter(([name]) => names.includes(name as string)),
  ]);
  stop.abort();
  await until(() => events.size === 0);
});

test("a wrong token in the address counts more than the right one beside it", async () => {
  const answer = await open("token=wrong");
  expect([answer.status, await answer.json()]).toEqual([
    401,
    { success: false, error: { code: "UNAUTHORIZED", message: "Invalid token" } },
  ]);
});
