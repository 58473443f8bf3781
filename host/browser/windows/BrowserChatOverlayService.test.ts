/*
 * Drives the overlay service with fake timers and a fake window whose frames record what reaches
 * them. Each test settles `loading` to decide when, or whether, a frame's page loads. Sent
 * conversation ids and hide calls land in `seen` in one sequence, so their order can be checked
 * too.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { AppWindow } from "../../../desktop/window/AppWindow.ts";
import type { BrowserChatOverlayState } from "../../../shared/browserWindows.ts";
import { BrowserChatOverlayService } from "./BrowserChatOverlayService.ts";

const shown = { visible: true, bounds: { x: 0, y: 0, width: 1000, height: 700 } };

let loading: PromiseWithResolvers<void>;
let frames: number;
let seen: (string | null)[];
let overlay: BrowserChatOverlayService;

beforeEach(() => {
  vi.useFakeTimers();
  loading = Promise.withResolvers();
  frames = 0;
  seen = [];
  const nothing = () => {};
  const createFrame = () => {
    frames++;
    return {
      ...{ handle: nothing, refuseOthersWith: nothing, setBounds: nothing, show: nothing, close: nothing },
      loaded: loading.promise,
      send: (_: string, state: BrowserChatOverlayState) => seen.push(state.conversationId),
      hide: () => seen.push("hidden"),
    };
  };
  const pages = { withPolicy: () => ({ script: () => "" }) };
  overlay = new BrowserChatOverlayService({ pages, createFrame } as unknown as AppWindow);
});
afterEach(() => vi.useRealTimers());

test("updates are merged, the newest comes last, and none follows once the overlay is hidden", async () => {
  overlay.update({ ...shown, conversationId: "first" });
  await vi.advanceTimersByTimeAsync(500);
  // The first publication still awaits `loaded` and reads the state only afterwards, so "first" is
  // never sent.
  overlay.update({ conversationId: "while it loads" });
  loading.resolve();
  await vi.advanceTimersByTimeAsync(500);
  for (let count = 1; count <= 10; count++) overlay.update({ conversationId: `${count}` });
  await vi.advanceTimersByTimeAsync(500);
  overlay.update({ conversationId: "too late" });
  // Hiding clears the pending 125 ms timer, which drops "too late".
  overlay.update({ visible: false });
  await vi.advanceTimersByTimeAsync(500);
  expect(seen).toEqual(["while it loads", "10", "hidden"]);
});

test("a page that does not load is tried ever more rarely, until it does", async () => {
  // Nothing awaits the promise until the first timer fires, so without this handler the rejection
  // would count as unhandled.
  loading.promise.catch(() => {});
  loading.reject("no page");
  overlay.update({ ...shown, conversationId: "a" });
  await vi.advanceTimersByTimeAsync(60_000);
  // Delays double from 125 ms up to 30 s: the eighth frame comes at 31.875 s, the ninth only at
  // 61.875 s.
  expect(frames).toBeLessThan(10);
  loading = Promise.withResolvers();
  loading.resolve();
  await vi.advanceTimersByTimeAsync(30_000);
  expect(seen).toEqual(["a"]);
});
