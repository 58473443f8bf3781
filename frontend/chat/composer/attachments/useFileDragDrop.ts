import { useEffect, useRef, useState } from "react";
import { realtimeClient } from "../../../shell/api/RealtimeClient.ts";
import { DesktopEvent } from "../../../shell/desktopBridge/events.ts";
import { type FileDrop, fileTakers } from "../../../shell/fileDrag.ts";

/** The same files again within this time are the same drop, reported twice. */
const DROP_DEBOUNCE_MS = 300;

/**
 * Calls `onDrop` for files that are dropped on an element which `takes` accepts. `isDragging` is true while files are
 * held over the window.
 */
export function useFileDragDrop(
  takes: (target: Element | undefined) => boolean,
  onDrop: (drop: FileDrop) => void,
): { isDragging: boolean } {
  const [isDragging, setIsDragging] = useState(false);
  const handlers = useRef({ takes, onDrop });
  useEffect(() => {
    handlers.current = { takes, onDrop };
  });
  useEffect(() => {
    let lastPaths = "";
    let lastTime = Number.NEGATIVE_INFINITY;
    const takesHere = (target: Element | undefined) => handlers.current.takes(target);
    fileTakers.add(takesHere);
    const stops = [
      () => fileTakers.delete(takesHere),
      realtimeClient.on(DesktopEvent.DRAG_ENTER, () => setIsDragging(true)),
      realtimeClient.on(DesktopEvent.DRAG_LEAVE, () => setIsDragging(false)),
      realtimeClient.on<FileDrop>(DesktopEvent.DRAG_DROP, (drop) => {
        setIsDragging(false);
        const paths = drop.paths.join("|");
        const now = Date.now();
        if (paths && paths === lastPaths && now - lastTime < DROP_DEBOUNCE_MS) return;
        lastPaths = paths;
        lastTime = now;
        if (takesHere(drop.target)) handlers.current.onDrop(drop);
      }),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, []);
  return { isDragging };
}
