import { extensionOf } from "./fileNames.ts";
import { fileKindOf } from "./fileTypes.ts";
import type { FileEffect } from "./run.ts";

/** What a user opens, besides pictures, films and sounds; anything else that a tool writes counts as working material. */
const DOCUMENTS = new Set(
  "pdf doc docx xls xlsx csv ppt pptx md markdown txt rtf odt ods odp html htm json yaml yml xml zip 7z".split(
    " ",
  ),
);

/** Also for paths with a query or fragment behind them, and for names that hold a "#" themselves. */
export function isUserFacingDeliverablePath(path: string): boolean {
  const whole = path.trim();
  return [whole, whole.replace(/[?#].*/s, "")].some((text) => {
    const isMedia = ["image", "video", "audio"].includes(fileKindOf(text) ?? "");
    return isMedia || DOCUMENTS.has(extensionOf(text));
  });
}

/** One effect for each file, with "/" in its path, and no deliverable that a user would not open. */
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
