import type { ChatFileAttachment, ChatImageAttachment } from "../../../../shared/conversationFiles.ts";
import { baseName } from "../../../../shared/fileNames.ts";
import { isModelPicture, modelPictureType } from "../../../../shared/fileTypes.ts";
import { generateId } from "../../../../shared/generateId.ts";
import { toBase64 } from "../../../shell/base64.ts";
import { readFileBase64, stat } from "../../../shell/desktopBridge/fileSystem.ts";
import { nativePathForFile } from "../../../shell/desktopBridge/nativePath.ts";

/** Larger files are not copied: the agent gets their path. */
const MAX_COPIED_ATTACHMENT_BYTES = 5 * 1024 * 1024;

export interface AttachmentIngestionResult {
  images: ChatImageAttachment[];
  files: ChatFileAttachment[];
  /** Names of files that cannot be attached: they have no path, and are unreadable or too large to be copied. */
  rejectedNames: string[];
}

/** Never fails: of a file that cannot be read, only the path is attached. */
export async function ingestLocalPaths(paths: readonly string[]): Promise<AttachmentIngestionResult> {
  return collected(await Promise.all(paths.map(ingestPath)));
}

/** For files that the browser hands over. Some may have no path, such as a picture copied from a web site. */
export async function ingestBrowserFiles(files: readonly File[]): Promise<AttachmentIngestionResult> {
  const paths = await Promise.all(files.map(nativePathForFile));
  const withoutPath = files.filter((_, index) => !paths[index]);
  return collected([
    ...(await Promise.all(paths.filter(Boolean).map(ingestPath))),
    ...(await Promise.all(withoutPath.map(ingestContent))),
  ]);
}

type Attachment = { image: ChatImageAttachment } | { file: ChatFileAttachment } | { rejected: string };

async function ingestPath(filePath: string): Promise<Attachment> {
  const attached = { id: generateId(), name: baseName(filePath), filePath };
  try {
    const { isDir, size } = await stat(filePath);
    const isReference = isDir || size > MAX_COPIED_ATTACHMENT_BYTES;
    const mediaType = modelPictureType(filePath);
    if (mediaType && !isReference) {
      return { image: { ...attached, data: await readFileBase64(filePath), mediaType } };
    }
    const mode = isReference ? "reference" : "copy";
    return { file: { ...attached, mode, kind: isDir ? "directory" : "file", size } };
  } catch {
    return { file: { ...attached, mode: "reference", kind: "file" } };
  }
}

async function ingestContent(file: File): Promise<Attachment> {
  const name = file.name || "attachment";
  if (file.size > MAX_COPIED_ATTACHMENT_BYTES) return { rejected: name };
  const bytes = await file.arrayBuffer().catch(() => undefined);
  if (!bytes) return { rejected: name };
  const data = toBase64(new Uint8Array(bytes));
  const id = generateId();
  return isModelPicture(file.type)
    ? { image: { id, name, data, mediaType: file.type } }
    : { file: { id, name, data, mode: "copy", kind: "file", size: file.size } };
}

function collected(attachments: Attachment[]): AttachmentIngestionResult {
  return {
    images: attachments.flatMap((one) => ("image" in one ? one.image : [])),
    files: attachments.flatMap((one) => ("file" in one ? one.file : [])),
    rejectedNames: attachments.flatMap((one) => ("rejected" in one ? one.rejected : [])),
  };
}
