const MIN_DISPLAY_MS = 720;
const FADE_MS = 760;
const FALLBACK_MS = 8000;

let leaving = false;
const gone = Promise.withResolvers<void>();

/** Resolves once the splash screen has faded out and the user can work in the window. */
export const splashGone = gone.promise;

function leave(): void {
  if (leaving) return;
  leaving = true;
  const splash = document.getElementById("tavo-boot");
  splash?.classList.add("is-leaving");
  setTimeout(() => {
    splash?.remove();
    gone.resolve();
  }, FADE_MS);
}

/** Called after the start-up tasks. Removes the splash screen, but never so early that it only flickers. */
export function markAppReady(): void {
  const shown = performance.now() - (window.__TAVO_BOOT_STARTED_AT__ ?? performance.now());
  setTimeout(leave, Math.max(0, MIN_DISPLAY_MS - shown));
}

/** Lets the splash leave even when a start-up task never ends. */
export function scheduleBootFallback(): void {
  setTimeout(leave, FALLBACK_MS);
}
