import { installSharedOutputs, MOST_IN_REQUEST } from "../../../shared/api/conversations.ts";
import type { ChatToolCall } from "../../../shared/conversation.ts";
import type {
  OutputCaptureInput,
  OutputFileSource,
  OutputManifest,
  OutputManifestEntry,
  ShareBundleAttachment,
} from "../../../shared/conversationFiles.ts";
import { isUserFacingDeliverablePath } from "../../../shared/fileEffects.ts";
import { callRoute } from "../../shell/api/localApi.ts";
import { fromBase64 } from "../../shell/base64.ts";
import { chunksOf } from "../../shell/chunksOf.ts";
import {
  captureConversationOutputs,
  readConversationOutputImage,
  resolveConversationOutputs,
} from "../../shell/desktopBridge/conversationFiles.ts";
import { exists, readFile, readTextFile } from "../../shell/desktopBridge/fileSystem.ts";
import { resolve } from "../../shell/desktopBridge/paths.ts";
import { conversationFolder } from "../storage/conversationFolder.ts";
import { ConversationOutputGateway } from "./ConversationOutputGateway.ts";

const conversationOutputGateway = new ConversationOutputGateway(
  async (inputs) => (await resolveConversationOutputs(inputs)).results,
);

/** For each conversation, settles once the host has written down every file that was captured for it so far. */
const captures = new Map<string, Promise<unknown>>();

function capture(
  conversationId: string,
  items: OutputCaptureInput[],
): Promise<(OutputManifestEntry | null)[]> {
  const entries = captureInBatches(conversationId, items);
  const ended = Promise.allSettled([captures.get(conversationId), entries]);
  captures.set(
    conversationId,
    ended.then(() => {}),
  );
  return entries;
}

async function captureInBatches(
  conversationId: string,
  items: OutputCaptureInput[],
): Promise<(OutputManifestEntry | null)[]> {
  const entries: (OutputManifestEntry | null)[] = [];
  for (const batch of chunksOf(items, MOST_IN_REQUEST.captures)) {
    entries.push(...(await captureConversationOutputs(conversationId, batch)).entries);
  }
  return entries;
}

/**
 * Copies the documents that a finished tool call made for the user, before they are moved or deleted. Files that the
 * call only shows, and its pictures, are recorded without a copy. Returns whether any file was recorded.
 */
export async function snapshotToolFileEffects(
  conversationId: string,
  {
    id,
    name,
    fileEffects = [],
    resultContent = [],
  }: Pick<ChatToolCall, "id" | "name" | "fileEffects" | "resultContent">,
  workspacePath: string | null,
): Promise<boolean> {
  const deliverables = fileEffects.filter(
    ({ role, path }) => role === "deliverable" && isUserFacingDeliverablePath(path),
  );
  const files = [
    ...deliverables.map(({ path, source }) => ({ path, staysInPlace: source === "presented" })),
    ...resultContent.flatMap((block) =>
      "filePath" in block && block.filePath ? { path: block.filePath, staysInPlace: true } : [],
    ),
  ];
  const items = files.map(({ path, staysInPlace }) => ({
    rawPath: workspacePath && !isAbsolute(path) ? `${workspacePath.replace(/[\\/]$/, "")}/${path}` : path,
    source: "tool-output" as const,
    refId: id,
    refKind: name,
    staysInPlace,
  }));
  return (await capture(conversationId, items)).some((entry) => entry !== null);
}

function isAbsolute(path: string): boolean {
  return /^(\/|[a-z]:[\\/])/i.test(path);
}

export async function snapshotFile(
  conversationId: string,
  rawPath: string,
  reference: Omit<OutputCaptureInput, "rawPath">,
): Promise<OutputManifestEntry | null> {
  if (!rawPath) return null;
  const [entry = null] = await capture(conversationId, [{ rawPath, ...reference }]);
  return entry;
}

export function snapshotUserUpload(
  conversationId: string,
  filePath: string,
  messageId: string,
  kind: string,
): Promise<OutputManifestEntry | null> {
  return snapshotFile(conversationId, filePath, { source: "user-upload", refId: messageId, refKind: kind });
}

export function snapshotCodeBlockSave(
  conversationId: string,
  filePath: string,
  language = "text",
): Promise<OutputManifestEntry | null> {
  return snapshotFile(conversationId, filePath, { source: "code-save", refId: "", refKind: language });
}

/** Where a file that a message names can be read now. */
export async function resolveFileSource(
  conversationId: string | undefined,
  originalPath: string,
  workspacePath: string | null,
): Promise<OutputFileSource> {
  const input = { conversationId, originalPath, workspacePath };
  const source = await conversationOutputGateway.resolve(input);
  const captured = captures.get(conversationId ?? "");
  if (source.status === "available" || !captured) return source;
  // A file in another folder is found only after the host has noted that it belongs to the conversation. The turn can
  // end before that.
  await captured;
  return conversationOutputGateway.resolve(input);
}

/** The bytes of an image that a message names, also when the file itself has moved since. */
export async function readConversationImage(
  conversationId: string | undefined,
  originalPath: string,
  workspacePath: string | null,
): Promise<{ blob: Blob; source: OutputFileSource }> {
  const image = await readConversationOutputImage({ conversationId, originalPath, workspacePath });
  if (image.base64 === null || image.source.status !== "available") {
    throw new Error("Conversation image is unavailable");
  }
  return { blob: new Blob([fromBase64(image.base64)], { type: image.mimeType }), source: image.source };
}

/** Every file that was ever captured for the conversation, from the host's list. */
export async function listSnapshots(conversationId: string): Promise<OutputManifestEntry[]> {
  const path = `${await conversationFolder(conversationId)}/outputs/manifest.json`;
  if (!(await exists(path))) return [];
  const manifest: OutputManifest = JSON.parse(await readTextFile(path));
  return Object.values(manifest.entries);
}

/** The bytes of a captured copy; null when it can't be read or does not lie in the conversation's outputs. */
export async function readSnapshotBytes(
  conversationId: string,
  snapshotRelPath: string,
): Promise<Uint8Array<ArrayBuffer> | null> {
  if (!snapshotRelPath) return null;
  const folder = await resolve(await conversationFolder(conversationId), "outputs");
  const path = await resolve(folder, snapshotRelPath);
  const isInside = path.startsWith(folder) && /^[\\/]/.test(path.slice(folder.length));
  return isInside ? readFile(path).catch(() => null) : null;
}

/** Unpacks the files of a shared conversation. What the host could not unpack counts as skipped. */
export function installSharedAttachments(
  conversationId: string,
  attachments: Record<string, ShareBundleAttachment>,
): Promise<{ installed: number; skipped: number }> {
  return callRoute(installSharedOutputs, { conversationId, items: attachments });
}
