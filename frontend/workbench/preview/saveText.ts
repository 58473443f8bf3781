import type { FileVersion } from "./fileVersion.ts";
import { saveEditedFile } from "./saveEditedFile.ts";
import { contentOf, keepText, type TextDraft } from "./textDraft.ts";
import { dropUnsavedWork, unsavedWorkOf } from "./unsavedWork.ts";

export interface SavedText {
  version: FileVersion;
  content: string;
}

/**
 * Saves what the user has changed in a text. Gives nothing when there is no change, or when he decides not to overwrite
 * the file.
 */
export async function saveText(filePath: string): Promise<SavedText | undefined> {
  const work = unsavedWorkOf<TextDraft>(filePath);
  if (!work) return undefined;
  const content = contentOf(work.draft);
  const version = await saveEditedFile(filePath, work.base, content);
  if (!version) return undefined;
  const draft = unsavedWorkOf<TextDraft>(filePath)?.draft;
  // The user may have typed on while the file was being written.
  if (draft && contentOf(draft) !== content) keepText(filePath, version, draft);
  else dropUnsavedWork(filePath);
  return { version, content };
}
