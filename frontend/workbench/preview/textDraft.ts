import type { EditorState } from "@codemirror/state";
import type { FileVersion } from "./fileVersion.ts";
import { keepUnsavedWork } from "./unsavedWork.ts";

/** Some programs begin a text file with this character, and misread it without. So an edit must not remove it. */
export const BYTE_ORDER_MARK = "\uFEFF";

/** A text with changes that the user has not saved. */
export interface TextDraft {
  /** The state of the editor, or only the text if the changes are from the program's last run. */
  state: EditorState | string;
  /** The file begins with a byte-order mark, which the editor does not show. */
  hasMark: boolean;
}

export function contentOf({ state, hasMark }: TextDraft): string {
  return (hasMark ? BYTE_ORDER_MARK : "") + (typeof state === "string" ? state : state.sliceDoc());
}

export function readDraft(bytes: Uint8Array): TextDraft {
  const content = new TextDecoder("utf-8", { ignoreBOM: true }).decode(bytes);
  const hasMark = content.startsWith(BYTE_ORDER_MARK);
  return { state: hasMark ? content.slice(1) : content, hasMark };
}

export function keepText(filePath: string, base: FileVersion, draft: TextDraft): void {
  const toBytes = async () => new TextEncoder().encode(contentOf(draft));
  keepUnsavedWork(filePath, { base, draft, toBytes });
}
