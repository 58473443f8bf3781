import type { ChatFileAttachment } from "../../../shared/conversationFiles.ts";
import { generateId } from "../../../shared/generateId.ts";
import { toBase64 } from "../../shell/base64.ts";

/** A text beyond one of these limits is handled as a file. */
const MAX_CHARACTERS = 10_000;
const MAX_LINES = 200;

export function countLines(text: string): number {
  return text === "" ? 0 : text.split("\n").length;
}

export function isLongText(text: string): boolean {
  return text.length > MAX_CHARACTERS || countLines(text) > MAX_LINES;
}

/** Turns a very long paste into a text file; nothing for one that fits into the message. */
export function pastedTextAttachment(text: string): ChatFileAttachment | undefined {
  if (!isLongText(text)) return undefined;
  const bytes = new TextEncoder().encode(text);
  return {
    id: generateId(),
    name: "pasted-text.txt",
    data: toBase64(bytes),
    mode: "copy",
    kind: "file",
    size: bytes.length,
  };
}
