import { useEffect } from "react";

let wayBack: (() => void) | undefined;

/** For a page that was opened from another one: pressing its screen's entry in the sidebar leads back as well. */
export function useWayBack(onBack: (() => void) | undefined): void {
  useEffect(() => {
    if (!onBack) return;
    wayBack = onBack;
    return () => {
      wayBack = undefined;
    };
  }, [onBack]);
}

export function goBack(): void {
  wayBack?.();
}
