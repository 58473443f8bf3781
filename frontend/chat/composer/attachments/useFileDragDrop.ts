import { useEffect, useRef, useState } from "react";
import { realtimeClient } from "../../../shell/api/RealtimeClient.ts";
import { DesktopEvent } from "../../../shell/desktopBridge/events.ts";
import type { FileDrop } from "../../../shell/fileDrag.ts";

/** The same files again within this time are the same drop, reported twice. */
const DROP_DEBOUNCE_MS = 300;

/** Reports files that are dropped anywhere on the window, and whether some are held over it. */
export function useFileDragDrop(onDrop: (drop: FileDrop) => void): { isDragging: boolean } {
  const [isDragging, setIsDragging] = useState(false);
  const handler = useRef(onDrop);
  useEffect(() => {
    handler.current = onDrop;
  });
  useEffect(() => {
    let lastPaths = "";
    let lastTime = Number.NEGATIVE_INFINITY;
    const stops = [
      realtimeClient.on(DesktopEvent.DRAG_ENTER, () => setIsDragging(true)),
      realtimeClient.on(DesktopEvent.DRAG_LEAVE, () => setIsDragging(false)),
      realtimeClient.on<FileDrop>(DesktopEvent.DRAG_DROP, (drop) => {
        setIsDragging(false);
        const paths = drop.paths.join("|");
        const now = Date.now();
        if (paths && paths === lastPaths && now - lastTime < DROP_DEBOUNCE_MS) return;
        lastPaths = paths;
        lastTime = now;
        handler.current(drop);
      }),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, []);
  return { isDragging };
}
