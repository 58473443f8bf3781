/*
 * Drives the recovery manager with hand-made signals and a fake clock, and counts the reloads of
 * one fake window through a whole recovery period and into the next.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { FileGpuCrashMarkerStore, type ProcessGone } from "../../desktop/window/FileGpuCrashMarkerStore.ts";
import { Signal } from "../../shared/Signal.ts";
import { WindowRecoveryManager } from "./WindowRecoveryManager.ts";

test("a window is reloaded once for crashes that come together, and only so often in a minute", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const window = { pageGone: new Signal<ProcessGone>(), isClosed: false, reload: vi.fn() };
  const gpuGone = new Signal<ProcessGone>();
  const recovery = new WindowRecoveryManager(() => [window], new FileGpuCrashMarkerStore("/no/such/folder"));
  recovery.installRendererRecovery(window);
  recovery.installGpuCrashRecovery((onGone) => gpuGone.on(onGone));
  const reloadsAfter = (reason: string, ...signals: Signal<ProcessGone>[]) => {
    for (const signal of signals) signal.emit({ reason, exitCode: 1 });
    // Longer than the reload delay of 300 ms, so a scheduled reload has happened before the count
    // is read.
    vi.advanceTimersByTime(1000);
    return window.reload.mock.calls.length;
  };
  expect(reloadsAfter("clean-exit", window.pageGone)).toBe(0);
  expect(reloadsAfter("crashed", window.pageGone, gpuGone)).toBe(1);
  // A marker that cannot be written holds up nothing.
  expect(reloadsAfter("crashed", gpuGone)).toBe(2);
  expect(reloadsAfter("oom", window.pageGone)).toBe(3);
  // The fourth crash of the period finds three attempts used up.
  expect(reloadsAfter("oom", window.pageGone)).toBe(3);
  vi.advanceTimersByTime(60_000);
  // The period began at 1,000 ms and it is now 65,000 ms, so counting starts anew.
  expect(reloadsAfter("oom", window.pageGone)).toBe(4);
  // The window closes while its reload is pending. The next call emits nothing and only lets the
  // delay run out.
  window.pageGone.emit({ reason: "killed", exitCode: 9 });
  window.isClosed = true;
  expect(reloadsAfter("")).toBe(4);
});
