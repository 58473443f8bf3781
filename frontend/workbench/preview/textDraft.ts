import type { EditorState } from "@codemirror/state";
import type { FileVersion } from "./fileVersion.ts";
import { keepUnsavedWork } from "./unsavedWork.ts";

/** Some programs write it before a text, and take a text without it for another encoding. */
export const BYTE_ORDER_MARK = "\uFEFF";

/** What the user has not saved of a text. */
export interface TextDraft {
  /** As its editor was left. Of an earlier run of the program there is only the text. */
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
