import { baseName } from "./fileNames.ts";

/** A conversation's copy of an attached file, which is named after the attachment's id and the file's own name. */
const STORED_COPY = /[\\/]outputs[\\/]attachments[\\/][a-z\d]+-([^\\/]+)$/;

/**
 * The name that an attached file had on the user's disk, taken from the path of the conversation's copy; `undefined`
 * for any other file.
 */
export function attachmentName(path: string): string | undefined {
  return STORED_COPY.exec(path)?.[1];
}

export function isAttachmentCopy(path: string): boolean {
  return /[\\/]outputs[\\/]attachments[\\/]/.test(path);
}

/**
 * The file's name as the user knows it. The copy of an attached file has the attachment's id before the name, which
 * nobody should see.
 */
export function knownName(path: string): string {
  return attachmentName(path) ?? baseName(path);
}

/**
 * The conversation that keeps this copy of an attached file, and the name of the copy; `undefined` for any other path.
 */
export function attachedCopyOf(path: string): { conversationId: string; name: string } | undefined {
  const [, conversationId, name] = /([^\\/]+)[\\/]outputs[\\/]attachments[\\/]([^\\/]+)$/.exec(path) ?? [];
  return conversationId && name ? { conversationId, name } : undefined;
}
