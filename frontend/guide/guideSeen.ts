const GUIDE_SEEN = "tavo-guide-seen";

export function wasGuideSeen(): boolean {
  return localStorage.getItem(GUIDE_SEEN) !== null;
}

export function markGuideSeen(): void {
  localStorage.setItem(GUIDE_SEEN, "1");
}
