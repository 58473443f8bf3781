/*
 * Plays a configuration that arrives after the page has stopped waiting for it. Fake timers cross
 * the 5-second limit exactly, then the loader's promise is resolved by hand.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { MainWindowBridge, RuntimeConfiguration } from "../../../shared/bridge.ts";
import { realtimeClient } from "../api/RealtimeClient.ts";
import { productEdition } from "../productEdition.ts";
import { loadConfiguration } from "./configuration.ts";

// The late configuration opens the stream of the shared client, which would otherwise outlive the
// test.
afterEach(() => {
  realtimeClient.disconnect();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("the page goes on after 5 s without a configuration, and takes it when it comes", async () => {
  vi.useFakeTimers();
  const late = Promise.withResolvers<RuntimeConfiguration>();
  const page: Partial<MainWindowBridge> & { __TAVOAGENT_CONFIG__?: RuntimeConfiguration } = {
    __TAVOAGENT_CONFIG_LOADER__: { load: () => late.promise },
  };
  vi.stubGlobal("window", page);
  let loaded = false;
  const loading = loadConfiguration().then(() => {
    loaded = true;
  });
  // 4999 ms are not enough, and one more completes the 5 seconds.
  await vi.advanceTimersByTimeAsync(4999);
  expect(loaded).toBe(false);
  await vi.advanceTimersByTimeAsync(1);
  await loading;
  expect(page.__TAVOAGENT_CONFIG__).toBeUndefined();

  // Port 9 of this machine answers nothing: the stream is only opened, never connected.
  const configuration = {
    apiToken: "t",
    apiBase: "http://127.0.0.1:9",
    businessEdition: "domestic_trade",
    services: {},
  } as const;
  late.resolve(configuration);
  // Advancing by 0 ms lets the promise callbacks run without moving the clock.
  await vi.advanceTimersByTimeAsync(0);
  expect(page.__TAVOAGENT_CONFIG__).toBe(configuration);
  expect(productEdition.isDomestic).toBe(true);
});
