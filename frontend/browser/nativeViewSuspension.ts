const reasons = new Set<string>();

/** Hides the workbench's web page as long as there is at least one reason. The host is told only when that changes. */
export function setNativeViewSuspended(reason: string, active: boolean): void {
  const wasSuspended = reasons.size > 0;
  if (active) reasons.add(reason);
  else reasons.delete(reason);
  const suspended = reasons.size > 0;
  if (suspended !== wasSuspended) window.__TAVOAGENT_BROWSER__?.setOverlayActive(suspended).catch(() => {});
}

/** The reason for hiding the web page while no panel is shown that has a place for it. */
export const NO_PAGE_AREA = "no-page-area";
