import type { Page } from "playwright-core";

/** Call it before the page opens a microphone, and again after the page has been loaded anew. */
export function watchMicrophones(page: Page): Promise<void> {
  return page.evaluate(countWhatIsOpened);
}

/** The microphones and audio engines of the page that are still in use. */
export function openMicrophones(page: Page): Promise<number> {
  return page.evaluate(() => (globalThis as unknown as { countOpen: () => number }).countOpen());
}

/** Runs in the page. */
function countWhatIsOpened(): void {
  const tracks: MediaStreamTrack[] = [];
  const contexts: AudioContext[] = [];
  const { mediaDevices } = navigator;
  const open = mediaDevices.getUserMedia.bind(mediaDevices);
  mediaDevices.getUserMedia = async (constraints) => {
    const stream = await open(constraints);
    tracks.push(...stream.getTracks());
    return stream;
  };
  const Context = window.AudioContext;
  window.AudioContext = class extends Context {
    constructor(options?: AudioContextOptions) {
      super(options);
      contexts.push(this);
    }
  };
  const countOpen = () =>
    tracks.filter(({ readyState }) => readyState === "live").length +
    contexts.filter(({ state }) => state !== "closed").length;
  Object.assign(globalThis, { countOpen });
}
