import type { ChatMessage, ChatToolCall, ContentBlock, ImageBlock } from "../../../shared/conversation.ts";
import type { OutputManifestEntry, ShareBundleAttachment } from "../../../shared/conversationFiles.ts";
import { mimeTypeOf } from "../../../shared/fileTypes.ts";
import { Redactor } from "../../../shared/Redactor.ts";
import { toBase64 } from "../../shell/base64.ts";
import { SHARE_SCHEMA_VERSION, type ShareBundle } from "./ShareBundle.ts";

const MAX_ATTACHMENT_BYTES = 5 * 1024 * 1024;
const MAX_TOTAL_ATTACHMENT_BYTES = 50 * 1024 * 1024;

/** Only these files get a media type in the bundle: its format has none for others. */
const TYPED = /\.(png|jpe?g|gif|webp|pdf|docx|xlsx|pptx|txt|md|json|csv)$/i;

/** The files that were captured for a conversation. */
export interface BundleOutputs {
  entries: readonly OutputManifestEntry[];
  /** Reads the captured copy of a file, or the original when there is no copy. Gives null when it cannot be read. */
  read(entry: OutputManifestEntry): Promise<Uint8Array | null>;
}

interface Redactors {
  counted: Redactor;
  /**
   * Removes secrets without counting them. For members such as the timeline, which repeat text whose secrets have been
   * counted already.
   */
  uncounted: Redactor;
}

/** `allMessages` are all that the conversation has, `home` is the user's home folder. */
export async function buildShareBundle(
  { id, title, createdAt, updatedAt }: ShareBundle["conversation"],
  allMessages: readonly ChatMessage[],
  outputs: BundleOutputs,
  home: string,
): Promise<ShareBundle> {
  const redactors = { counted: new Redactor(home), uncounted: new Redactor(home) };
  const { counted, uncounted } = redactors;
  const messages: ChatMessage[] = [];
  for (const message of allMessages) {
    if (message.isSystem) continue;
    const { content } = message;
    const shared =
      typeof content === "string" ? counted.text(content) : await prepareBlocks(content, redactors, outputs);
    messages.push(prepareMessage(message, shared, redactors));
  }
  const attachments = await collectAttachments(outputs, uncounted);
  return withStats(
    {
      schema: { tavoShareVersion: SHARE_SCHEMA_VERSION, tier: "standard", exportedAt: Date.now() },
      conversation: { id, title: uncounted.text(title), createdAt, updatedAt },
      messages,
      attachments,
    },
    counted.count,
  );
}

export function withStats(parts: Omit<ShareBundle, "stats">, redactionCount: number): ShareBundle {
  const records = Object.values(parts.attachments);
  const embeddedCount = records.filter(({ data }) => data).length;
  const bundle = {
    ...parts,
    stats: { redactionCount, attachmentCount: records.length, embeddedCount, sizeBytes: 0 },
  };
  bundle.stats.sizeBytes = estimateBundleSize(bundle);
  return bundle;
}

function estimateBundleSize(bundle: ShareBundle): number {
  try {
    return JSON.stringify(bundle).length;
  } catch {
    // The size is unknown: the bundle's JSON would be longer than a string can be.
    return 0;
  }
}

function prepareMessage(
  message: ChatMessage,
  content: ChatMessage["content"],
  redactors: Redactors,
): ChatMessage {
  const { counted, uncounted } = redactors;
  const copy: Record<string, unknown> = {};
  for (const [key, value] of Object.entries(message)) {
    if (key === "content") copy.content = content;
    else if (key === "toolCalls")
      copy.toolCalls = value?.map((call: ChatToolCall) => redactToolCall(call, redactors));
    else if (key === "thinking" || key === "toolCallsForContext") copy[key] = counted.deep(value);
    // `sentMeanwhile` holds messages from other conversations. The user does not see them here, and would share them
    // unknowingly.
    else if (key === "origin") copy.origin = uncounted.deep({ ...value, sentMeanwhile: undefined });
    else if (key !== "modelRuntimeContext" && key !== "responsesReasoningItems")
      copy[key] = uncounted.deep(value);
  }
  copy.isStreaming = false;
  return copy as unknown as ChatMessage;
}

function redactToolCall(
  { input, result, ...rest }: ChatToolCall,
  { counted, uncounted }: Redactors,
): ChatToolCall {
  return {
    ...uncounted.deep(rest),
    input: counted.deep(input),
    result: counted.deep(result),
    isExecuting: false,
  };
}

async function prepareBlocks(
  blocks: ContentBlock[],
  { counted, uncounted }: Redactors,
  outputs: BundleOutputs,
): Promise<ContentBlock[]> {
  const prepared: ContentBlock[] = [];
  for (const block of blocks) {
    if (block.type === "text") prepared.push({ type: "text", text: counted.text(block.text) });
    else
      prepared.push(uncounted.deep(block.type === "image" ? await prepareImageBlock(block, outputs) : block));
  }
  return prepared;
}

/** Only pictures that the agent itself has made are put into the bundle. Of all others it gets just the path. */
async function prepareImageBlock(block: ImageBlock, outputs: BundleOutputs): Promise<ImageBlock> {
  const path = block.filePath?.replaceAll("\\", "/");
  const entry = outputs.entries.findLast(({ originalPath }) => originalPath.replaceAll("\\", "/") === path);
  const bytes = entry && entry.source !== "user-upload" ? await outputs.read(entry) : null;
  const data = bytes && bytes.length <= MAX_ATTACHMENT_BYTES ? toBase64(bytes) : "";
  return { ...block, source: { ...block.source, data } };
}

async function collectAttachments(
  { entries, read }: BundleOutputs,
  uncounted: Redactor,
): Promise<ShareBundle["attachments"]> {
  const attachments: ShareBundle["attachments"] = {};
  let room = MAX_TOTAL_ATTACHMENT_BYTES;
  for (const entry of entries) {
    const { basename, source, size } = entry;
    const record = { basename, originalPath: uncounted.text(entry.originalPath), source, sizeBytes: size };
    const skipReason = reasonToSkip(entry, room);
    const bytes = skipReason ? null : await read(entry);
    room -= bytes?.length ?? 0;
    attachments[record.originalPath] = bytes
      ? {
          ...record,
          mediaType: TYPED.test(basename) ? mimeTypeOf(basename) : undefined,
          data: toBase64(bytes),
        }
      : { ...record, skipReason: skipReason ?? "missing" };
  }
  return attachments;
}

function reasonToSkip(
  { source, snapshotRelPath, size }: OutputManifestEntry,
  room: number,
): ShareBundleAttachment["skipReason"] {
  if (source === "user-upload") return "user-upload-excluded";
  if (!snapshotRelPath) return "snapshot-unavailable";
  if (size > MAX_ATTACHMENT_BYTES) return "oversized";
  return size > room ? "budget-exceeded" : undefined;
}
