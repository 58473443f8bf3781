/*
 * Turns the death of a page or graphics process into a delayed reload. Both kinds of crash end in
 * `scheduleReload`, which keeps a record per window and decides there whether a reload is due.
 * `recoverFromCrashes` connects this to the main window and keeps the list of open windows that a
 * graphics crash affects.
 */
import type { AppWindow } from "../../desktop/window/AppWindow.ts";
import type { FileGpuCrashMarkerStore, ProcessGone } from "../../desktop/window/FileGpuCrashMarkerStore.ts";
import { log } from "../log.ts";

const RECOVERY_WINDOW_MS = 60_000;
const MAX_RECOVERIES_PER_WINDOW = 3;
const RELOAD_DELAY_MS = 300;

export type RecoverableWindow = Pick<AppWindow, "pageGone" | "isClosed" | "reload">;

/**
 * `attempts` counts the reloads scheduled since `startedAt`; `pending` is true while one of them
 * waits for its timer.
 */
interface RecoveryState {
  attempts: number;
  startedAt: number;
  pending: boolean;
}

/** Reloads windows whose page or graphics process has died, but not so often that a crash becomes a loop. */
export class WindowRecoveryManager {
  readonly #getWindows: () => RecoverableWindow[];
  readonly #markerStore: FileGpuCrashMarkerStore;
  /**
   * Held weakly, so a record does not keep a closed window in memory.
   */
  readonly #states = new WeakMap<RecoverableWindow, RecoveryState>();

  constructor(getWindows: () => RecoverableWindow[], markerStore: FileGpuCrashMarkerStore) {
    this.#getWindows = getWindows;
    this.#markerStore = markerStore;
  }

  installRendererRecovery(window: RecoverableWindow): () => void {
    return window.pageGone.on(({ reason, exitCode }) => {
      if (reason === "clean-exit") return;
      log("TavoAgent", `Renderer process gone: ${reason} (${exitCode})`);
      this.scheduleReload(window, `renderer ${reason}`);
    });
  }

  installGpuCrashRecovery(watch: (onGone: (details: ProcessGone) => void) => () => void): () => void {
    return watch((details) => {
      // The marker is secondary: if it cannot be written, the windows are reloaded all the same.
      try {
        this.#markerStore.record(details);
      } catch (error) {
        log("TavoAgent", "Failed to persist GPU recovery marker:", error);
      }
      // Asked for at the crash, so windows opened after the installation are included.
      for (const window of this.#getWindows()) this.scheduleReload(window, `GPU process ${details.reason}`);
    });
  }

  scheduleReload(window: RecoverableWindow, source: string): void {
    if (window.isClosed) return;
    const known = this.#states.get(window);
    // The period is fixed from its first crash and does not slide. After crashes at 0, 10 and 20
    // seconds, one at 50 seconds is ignored, and one at 61 seconds begins a new period.
    const isCurrent = known && Date.now() - known.startedAt <= RECOVERY_WINDOW_MS;
    const state = isCurrent ? known : { attempts: 0, startedAt: Date.now(), pending: false };
    this.#states.set(window, state);
    // A graphics crash often takes the page along. The second report finds the reload pending and
    // uses up no attempt.
    if (state.pending || state.attempts >= MAX_RECOVERIES_PER_WINDOW) return;
    state.pending = true;
    state.attempts++;
    setTimeout(() => {
      state.pending = false;
      // The window may have been closed during the delay.
      if (window.isClosed) return;
      log("TavoAgent", `Reloading window after ${source}`);
      window.reload();
    }, RELOAD_DELAY_MS);
  }
}

/** Watches the main window and all windows that are opened from it, as long as the program runs. */
export function recoverFromCrashes(
  window: AppWindow,
  markerStore: FileGpuCrashMarkerStore,
  platform = process.platform,
): void {
  let windows = [window];
  const recovery = new WindowRecoveryManager(() => windows, markerStore);
  recovery.installRendererRecovery(window);
  window.siblingCreated.on((sibling) => {
    // The manager reads this variable through its callback, so it sees the new list. Closed
    // windows are dropped here.
    windows = [...windows.filter(({ isClosed }) => !isClosed), sibling];
    recovery.installRendererRecovery(sibling);
  });
  // On macOS the graphics process is not watched, so no marker is recorded there and only the
  // death of a page leads to a reload.
  if (platform !== "darwin") recovery.installGpuCrashRecovery((onGone) => window.watchGpuProcess(onGone));
}
