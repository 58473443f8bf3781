/*
 * Carries the edited persona text to the file without writing at each keystroke. New text is
 * parked in `waiting`; a timer, a restore, a page flush or unmounting then hands it to `saveSoul`,
 * and the outcome travels back through `show` into React state. The saver's variables live in a
 * closure, so they stay current between renders.
 */
import { useEffect, useState } from "react";
import { getTexts } from "../../shell/i18n/language.ts";
import { soulTexts } from "../../shell/i18n/texts/memory.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { onFlush } from "../../shell/pageLifecycle.ts";
import { failureText, showFailure } from "../../shell/toasts/showFailure.ts";
import { saveSoul } from "./soulFile.ts";

const PAUSE_MS = 800;
const SAVED_SHOWN_MS = 2_000;

const logger = createLogger("soul");

interface SaveState {
  status: "idle" | "saving" | "saved";
  /** Stays set until a save succeeds. */
  failure?: string;
}

/** Saves the persona when the user pauses in typing, and at once when the editor or the page is closed. */
export function useSoulAutosave(stored: string) {
  const [state, setState] = useState<SaveState>({ status: "idle" });
  // Later values of `stored` are ignored: the saver is created once and from then on tracks the
  // file's text itself.
  const [saver] = useState(() => createSaver(stored, setState));
  useEffect(() => saver.attach(), [saver]);
  return { ...state, saveSoon: saver.saveSoon, restore: saver.restore };
}

function createSaver(stored: string, show: (change: (state: SaveState) => SaveState) => void) {
  /** The text that the file has or is about to get. Undefined after a failed save, so that it is sent again. */
  let sent: string | undefined = stored;
  let waiting: string | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isShown = false;

  async function flush(failed = "Failed to save soul:"): Promise<void> {
    const text = waiting;
    waiting = undefined;
    if (text === undefined) return;
    clearTimeout(timer);
    // Typing a letter and deleting it again within the pause ends here, without a write.
    if (text === sent) return show((state) => ({ ...state, status: "idle" }));
    // Set before the write ends, so that a second flush with the same text does not write it
    // twice.
    sent = text;
    show((state) => ({ ...state, status: "saving" }));
    try {
      await saveSoul(text);
      show(() => ({ status: "saved" }));
      // Text typed during the write has started its own timer; clearing that one below would drop
      // the pending save.
      if (waiting !== undefined) return;
      clearTimeout(timer);
      timer = setTimeout(() => show((state) => ({ ...state, status: "idle" })), SAVED_SHOWN_MS);
    } catch (error) {
      sent = undefined;
      logger.error(failed, error);
      if (isShown) show(() => ({ status: "idle", failure: failureText(error) }));
      else showFailure(getTexts(soulTexts).saveFailed, error);
    }
  }

  return {
    saveSoon(text: string): void {
      waiting = text;
      clearTimeout(timer);
      timer = setTimeout(flush, PAUSE_MS);
      show((state) => ({ ...state, status: state.status === "saved" ? "idle" : state.status }));
    },
    restore(text: string): Promise<void> {
      waiting = text;
      return flush("Failed to restore soul:");
    },
    attach(): () => void {
      isShown = true;
      const stopFlushing = onFlush(flush);
      return () => {
        isShown = false;
        stopFlushing();
        // With `isShown` cleared, a failure of this last save is reported in a toast, not in the
        // state of a closed editor.
        void flush();
      };
    },
  };
}
