import { realtimeClient } from "./api/RealtimeClient.ts";
import { DesktopEvent } from "./desktopBridge/events.ts";
import { nativePathForFile } from "./desktopBridge/nativePath.ts";

/** Comes with `DRAG_DROP`. */
export interface FileDrop {
  paths: string[];
  /** What has no place on the disk, such as a picture dragged out of a web site. */
  files: File[];
  /** Where they were dropped, if the page has seen it. */
  target?: Element;
}

/** Each tells whether it takes files that are dropped on an element. When none does, the pointer shows that. */
export const fileTakers = new Set<(target: Element | undefined) => boolean>();

/**
 * Reports files dragged over the window. A drop that no view takes would otherwise make the browser leave the
 * page and show the file.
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
  // Moving from one element to the next has a related target; only the window's edge has none.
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
