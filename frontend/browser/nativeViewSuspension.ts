const reasons = new Set<string>();

/** Keeps the web page off the screen for as long as anybody has a reason. The host hears only of changes. */
export function setNativeViewSuspended(reason: string, active: boolean): void {
  const wasSuspended = reasons.size > 0;
  if (active) reasons.add(reason);
  else reasons.delete(reason);
  const suspended = reasons.size > 0;
  if (suspended !== wasSuspended) window.__TAVOAGENT_BROWSER__?.setOverlayActive(suspended).catch(() => {});
}

/** No panel is drawn that has a place for the page. */
export const NO_PAGE_AREA = "no-page-area";
