import type { FileEffect } from "./run.ts";

/** File types that a user opens; anything else that a tool writes counts as working material. */
const USER_FACING_DELIVERABLE_EXTENSIONS = new Set(
  [
    "pdf doc docx xls xlsx csv ppt pptx md markdown txt rtf odt ods odp",
    "png jpg jpeg gif webp svg bmp ico tif tiff heic avif",
    "mp3 wav m4a aac flac ogg wma mp4 mov avi mkv webm m4v",
    "html htm json yaml yml xml zip 7z",
  ].flatMap((group) => group.split(" ")),
);

/**
 * The path may have a query or a fragment at its end, and the file's name may itself contain a "#": both readings are
 * tried.
 */
export function isUserFacingDeliverablePath(path: string): boolean {
  const whole = path.trim();
  return [whole, whole.replace(/[?#].*/s, "")].some((text) => {
    const extension = /\.([^./\\]+)$/.exec(text)?.[1];
    return extension !== undefined && USER_FACING_DELIVERABLE_EXTENSIONS.has(extension.toLowerCase());
  });
}

/**
 * Keeps one effect for each file and writes its path with "/". A file that users don't open counts as working material,
 * whatever the tool said.
 */
export function normalizeFileEffects(effects: readonly FileEffect[] | undefined): FileEffect[] {
  const byFile = new Map<string, FileEffect>();
  for (const effect of effects ?? []) {
    const path = effect.path.trim().replaceAll("\\", "/");
    const key = `${effect.operation} ${path.toLowerCase()}`;
    if (!path || byFile.has(key)) continue;
    const role = isUserFacingDeliverablePath(path) ? effect.role : "intermediate";
    byFile.set(key, { ...effect, path, role });
  }
  return [...byFile.values()];
}
