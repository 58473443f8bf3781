import { useSyncExternalStore } from "react";
import type { StageSize } from "./useStageScale.ts";

const upright = matchMedia("(orientation: portrait)");

function subscribe(listener: () => void): () => void {
  upright.addEventListener("change", listener);
  return () => upright.removeEventListener("change", listener);
}

/** The stage's size in portrait or landscape format, depending on how the display hangs. */
export function useStageSize({ width, height }: StageSize): StageSize & { isUpright: boolean } {
  const isUpright = useSyncExternalStore(subscribe, () => upright.matches);
  const [short, long] = [Math.min(width, height), Math.max(width, height)];
  return isUpright ? { width: short, height: long, isUpright } : { width: long, height: short, isUpright };
}
