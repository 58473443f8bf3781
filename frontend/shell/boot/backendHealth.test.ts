/*
 * Runs the whole health check against a local server that answers 200 or 503, with a bridge object
 * standing for the desktop side. Each test sets up health and repair, lets the check run to its
 * end under fake timers, and looks at the first toast in the store. `healthy` and `repairs` are
 * shared between the server, the bridge and the tests, and start afresh each time.
 */
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { setTimeout as realDelay } from "node:timers/promises";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { useToastStore } from "../toasts/toastStore.ts";
import { checkBackendHealthAndRepair } from "./backendHealth.ts";

let server: Server;
let healthy: boolean;
let repairs: number;

beforeEach(async () => {
  healthy = false;
  repairs = 0;
  server = createServer((_, response) => response.writeHead(healthy ? 200 : 503).end());
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  // Only these two are faked. The requests to the server are real and need real time to complete.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  useToastStore.setState({ toasts: [] });
  server.close();
});

/** The toast that the whole check leaves, if any. */
async function toastAfterCheck(bridge?: object, platform = "Win32") {
  const apiBase = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  vi.stubGlobal("window", { __TAVOAGENT_CONFIG__: { apiBase }, __TAVOAGENT_BACKEND__: bridge });
  vi.stubGlobal("navigator", { platform, language: "en-US" });
  let done = false;
  const check = checkBackendHealthAndRepair().then(() => {
    done = true;
  });
  // Each round moves the fake clock by 100 ms and then really pauses, so that network answers can
  // arrive. With a repair, the check waits 1000 + 1500 + 1500 ms, which is about 40 rounds.
  while (!done) {
    vi.advanceTimersByTime(100);
    await realDelay(1);
  }
  await check;
  return useToastStore.getState().toasts[0];
}

/**
 * What the repair reports and whether it helps are set separately, so a test can have a repair
 * that claims success and changes nothing.
 */
const repairing = (result: object, heals: boolean) => ({
  repairFirewall: async () => {
    repairs++;
    healthy = heals;
    return result;
  },
  openFirewallSettings: async () => ({ ok: true }),
});

test("a host that answers is left alone", async () => {
  healthy = true;
  expect(await toastAfterCheck(repairing({}, true))).toBeUndefined();
  expect(repairs).toBe(0);
});

test("a repair that helps is told for a moment", async () => {
  const toast = await toastAfterCheck(repairing({ ok: true, message: "Rules added." }, true));
  expect(toast).toMatchObject({ type: "success", message: "Rules added.", duration: 5000 });
});

// The columns are the case, the bridge, the expected message, the number of buttons and the
// platform. Without a bridge there is no settings function, hence no `actions` at all. The Chinese
// message doesn't match the page's English, so the default text replaces it.
test.each([
  ["no repair is possible", undefined, /^Unable to invoke the system repair capability\. Please/, undefined],
  ["the repair did not help", repairing({ ok: true, message: "Rules added." }, false), /^Rules added\. P/, 1],
  ["the repair failed without a word", repairing({ ok: false }, false), /^Automatic firewall rule/, 1],
  ["the host speaks Chinese", repairing({ ok: false, message: "无法添加" }, false), /^Automatic firewall/, 1],
  [
    "there is no such firewall",
    repairing({ ok: false }, false),
    /^(?!.*Windows)The connection/,
    1,
    "MacIntel",
  ],
])("a lasting warning says what to do when %s", async (_, bridge, message, actions, platform?: string) => {
  const toast = await toastAfterCheck(bridge, platform);
  expect(toast).toMatchObject({ type: "warning", duration: 0, message: expect.stringMatching(message) });
  expect(toast?.actions?.length).toBe(actions);
});
