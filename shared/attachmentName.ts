import { baseName } from "./fileNames.ts";

/** The conversation keeps its copy of a file under the attachment's id and the name that the user knows. */
const STORED_COPY = /[\\/]outputs[\\/]attachments[\\/][a-z\d]+-([^\\/]+)$/;

/** The name of a file that the user has attached, by the path of its copy; nothing for any other file. */
export function attachmentName(path: string): string | undefined {
  return STORED_COPY.exec(path)?.[1];
}

export function isAttachmentCopy(path: string): boolean {
  return /[\\/]outputs[\\/]attachments[\\/]/.test(path);
}

/** What the user calls a file, for whatever he or somebody else gets to see of it. */
export function knownName(path: string): string {
  return attachmentName(path) ?? baseName(path);
}

/** Whose copy of the user's file this is, if it is one. */
export function attachedCopyOf(path: string): { conversationId: string; name: string } | undefined {
  const [, conversationId, name] = /([^\\/]+)[\\/]outputs[\\/]attachments[\\/]([^\\/]+)$/.exec(path) ?? [];
  return conversationId && name ? { conversationId, name } : undefined;
}
