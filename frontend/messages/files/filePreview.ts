import { contributionsTo } from "../../shell/features/places.ts";

/**
 * The function that shows a file, or a picture given as a data address, inside the program. Nothing if no feature can
 * show files now.
 */
export function filePreview(): ((path: string) => void) | undefined {
  return contributionsTo("filePreview")
    .map((offer) => offer())
    .find((open) => open !== undefined);
}
