/*
 * Runs a real client against a started host. Subscriptions are made first, then the stream opens,
 * an event goes out through the host and comes back, and the handlers are removed one after the
 * other. The client is shared with the clean-up, which closes its stream before the host goes.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { TestHost, until } from "../../../e2e/support/TestHost.ts";
import { emitEvent } from "../../../shared/api/events.ts";
import { RealtimeClient } from "./RealtimeClient.ts";

let host: TestHost;
const client = new RealtimeClient();

beforeAll(async () => {
  host = await TestHost.start();
  // The two extra slashes must be trimmed by `getApiBase`, or every path appended to the base
  // would be wrong.
  vi.stubGlobal("window", { __TAVOAGENT_CONFIG__: { apiBase: `${host.apiBase}//` } });
});
afterAll(async () => {
  client.disconnect();
  vi.unstubAllGlobals();
  await host.dispose();
});

test("subscriptions made before the stream opens, refused and all, receive its events", async () => {
  const received: unknown[] = [];
  const stop = client.on("sale:closed", (payload) => received.push(payload));
  const other = client.on("sale:closed", (payload) => received.push(payload));

  // The host refuses a wrong token, and the event source then gives up for good.
  client.connect("wrong");
  // Calling `connect` repeatedly is harmless: it returns early unless the current source is
  // closed, so only the refused stream gets replaced.
  await until(() => {
    client.connect(host.apiToken);
    return client.isConnected();
  });

  client.emit("sale:closed", { price: 820 });
  await until(() => received.length === 2);
  expect(received).toEqual([{ price: 820 }, { price: 820 }]);

  stop();
  await host.call(emitEvent, { event: "sale:closed", payload: "still one listener" });
  await until(() => received.length === 3);
  other();
  await host.call(emitEvent, { event: "sale:closed", payload: "nobody" });
  await host.call(emitEvent, { event: "last", payload: null });
  expect(received).toHaveLength(3);
});
