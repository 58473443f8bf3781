/*
 * Takes `checkForUpdate` through a run of checks on a fake clock, counting requests to the host
 * and watching the store and the announcements. The steps build on each other, so their order
 * matters.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { UpdateCheck } from "../../shared/api/update.ts";
import { useSettingsStore } from "../settings/settingsStore.ts";
import { noticePipeline } from "../shell/notices/NoticePipeline.ts";
import { checkForUpdate } from "./updateChecker.ts";

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("the host is asked every six hours, sooner after a failure, and a version is announced once", async () => {
  // Only `Date` is faked; real timers and promises keep working.
  vi.useFakeTimers({ toFake: ["Date"] });
  vi.stubGlobal("localStorage", { setItem: () => {} });
  let answer: Partial<UpdateCheck> | Error = { hasUpdate: true, latestVersion: "v2.0.0" };
  let checks = 0;
  vi.stubGlobal("fetch", async (url: string) => {
    if (!url.endsWith("/update/check")) return Response.json({ success: true });
    checks++;
    if (answer instanceof Error) throw answer;
    return Response.json({ success: true, data: answer });
  });
  const announced: unknown[] = [];
  noticePipeline.registerChannel("main_window_toast", ({ payload }) => announced.push(payload.version));
  const after = async (minutes: number, force = false) => {
    vi.advanceTimersByTime(minutes * 60_000);
    await checkForUpdate(force);
    return [checks, useSettingsStore.getState().updateInfo?.version];
  };

  expect(await after(0)).toEqual([1, "2.0.0"]);
  // One minute short of six hours, so the host is not asked.
  expect(await after(359)).toEqual([1, "2.0.0"]);
  expect(await after(0, true)).toEqual([2, "2.0.0"]);
  answer = new Error("offline");
  // A failed check keeps the known version and does not move the time of the last check, so one
  // minute later the host is asked again.
  expect(await after(360)).toEqual([3, "2.0.0"]);
  answer = { hasUpdate: false };
  expect(await after(1)).toEqual([4, undefined]);
  expect(announced).toEqual(["2.0.0"]);
});
