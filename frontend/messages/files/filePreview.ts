import { contributionsTo } from "../../shell/features/places.ts";

/** What shows a file, or a picture by its data address, inside the program; nothing where no feature can. */
export function filePreview(): ((path: string) => void) | undefined {
  return contributionsTo("filePreview")
    .map((offer) => offer())
    .find((open) => open !== undefined);
}
