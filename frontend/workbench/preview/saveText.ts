import type { EditorState } from "@codemirror/state";
import { writeTextFile } from "../../shell/desktopBridge/fileSystem.ts";
import type { FileVersion } from "./fileVersion.ts";
import { saveEditedFile } from "./saveEditedFile.ts";
import { dropUnsavedWork, keepUnsavedWork, unsavedWorkOf } from "./unsavedWork.ts";

/** Some programs write it before a text, and take a text without it for another encoding. */
export const BYTE_ORDER_MARK = "\uFEFF";

/** What the user has not saved of a text. */
export interface TextDraft {
  state: EditorState;
  /** The file begins with a byte-order mark, which the editor does not show. */
  hasMark: boolean;
}

export interface SavedText {
  version: FileVersion;
  content: string;
}

/** Writes what the user has changed in a text. Gives nothing when there is nothing to write, or he thinks better of it. */
export async function saveText(filePath: string): Promise<SavedText | undefined> {
  const work = unsavedWorkOf<TextDraft>(filePath);
  if (!work) return undefined;
  const { state, hasMark } = work.draft;
  const content = (hasMark ? BYTE_ORDER_MARK : "") + state.sliceDoc();
  const version = await saveEditedFile(filePath, work.base, () => writeTextFile(filePath, content));
  if (!version) return undefined;
  const draft = unsavedWorkOf<TextDraft>(filePath)?.draft;
  // The user may have typed on while the file was being written.
  if (draft && !draft.state.doc.eq(state.doc)) keepUnsavedWork(filePath, { base: version, draft });
  else dropUnsavedWork(filePath);
  return { version, content };
}
