import { realtimeClient } from "./api/RealtimeClient.ts";
import { DesktopEvent } from "./desktopBridge/events.ts";
import { nativePathForFile } from "./desktopBridge/nativePath.ts";

/** The payload of the event `DRAG_DROP`. */
export interface FileDrop {
  paths: string[];
  /** Dropped files that are not on the disk, such as a picture dragged from a web page. */
  files: File[];
  /** The element on which the files were dropped, if the page knows it. */
  target?: Element;
}

/** Functions that say whether files may be dropped on an element. If none accepts them, the pointer shows that. */
export const fileTakers = new Set<(target: Element | undefined) => boolean>();

/**
 * Turns file drags over the window into events for the page. It also cancels the browser's own reaction to a dropped
 * file, which is to leave the page and show the file.
 */
export function reportFileDrags(): () => void {
  const stop = new AbortController();
  const onFiles = (
    kind: "dragenter" | "dragover" | "dragleave" | "drop",
    report: (event: DragEvent, isTaken: boolean) => void,
  ) =>
    window.addEventListener(
      kind,
      (event) => {
        if (!event.dataTransfer?.types.includes("Files")) return;
        const isTaken = event.defaultPrevented;
        event.preventDefault();
        report(event, isTaken);
      },
      { signal: stop.signal },
    );
  // `relatedTarget` is the element that the pointer comes from. It is null only when the pointer comes into the window
  // from outside.
  onFiles("dragenter", ({ relatedTarget }) => {
    if (!relatedTarget) realtimeClient.deliver(DesktopEvent.DRAG_ENTER, {});
  });
  onFiles("dragover", ({ dataTransfer, target }, isTaken) => {
    const element = target instanceof Element ? target : undefined;
    if (isTaken || !dataTransfer || [...fileTakers].some((takes) => takes(element))) return;
    dataTransfer.dropEffect = "none";
  });
  onFiles("dragleave", ({ relatedTarget }) => {
    if (!relatedTarget) realtimeClient.deliver(DesktopEvent.DRAG_LEAVE, {});
  });
  onFiles("drop", async ({ dataTransfer, target }) => {
    const files = [...(dataTransfer?.files ?? [])];
    const paths = await Promise.all(files.map(nativePathForFile));
    const drop: FileDrop = {
      paths: paths.filter(Boolean),
      files: files.filter((_, index) => !paths[index]),
      ...(target instanceof Element && { target }),
    };
    realtimeClient.deliver(DesktopEvent.DRAG_DROP, drop);
  });
  return () => stop.abort();
}
