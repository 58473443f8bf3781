import type { EditorState } from "@codemirror/state";
import { writeTextFile } from "../../shell/desktopBridge/fileSystem.ts";
import type { FileVersion } from "./fileVersion.ts";
import { saveEditedFile } from "./saveEditedFile.ts";
import { dropUnsavedWork, keepUnsavedWork, unsavedWorkOf } from "./unsavedWork.ts";

/** Some programs write it before a text, and take a text without it for another encoding. */
export const BYTE_ORDER_MARK = "\uFEFF";

export interface SavedText {
  version: FileVersion;
  content: string;
}

/** Writes what the user has changed in a text. Gives nothing when there is nothing to write, or he thinks better of it. */
export async function saveText(filePath: string, hasMark: boolean): Promise<SavedText | undefined> {
  const work = unsavedWorkOf<EditorState>(filePath);
  if (!work) return undefined;
  const content = (hasMark ? BYTE_ORDER_MARK : "") + work.draft.sliceDoc();
  const version = await saveEditedFile(filePath, work.base, () => writeTextFile(filePath, content));
  if (!version) return undefined;
  const draft = unsavedWorkOf<EditorState>(filePath)?.draft;
  // The user may have typed on while the file was being written.
  if (draft && !draft.doc.eq(work.draft.doc)) keepUnsavedWork(filePath, { base: version, draft });
  else dropUnsavedWork(filePath);
  return { version, content };
}
