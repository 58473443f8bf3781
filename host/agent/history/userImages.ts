import type { ImagePart, TextPart } from "../../../runtime/models/types.ts";
import type { ContentBlock, ImageBlock } from "../../../shared/conversation.ts";

/** What a user message's images add to a prompt. */
export interface ImagePrompt {
  images: ImagePart[];
  /** Notes for the model: the paths of the images, and which ones it does not get to see. Empty if there are none. */
  context: string;
}

const UNREADABLE_IMAGE = "[图片附件未能读取为模型输入，请使用附件路径检查文件是否仍存在。]";

/**
 * A model that can see images gets each of them together with its path, so that it can pass the file to a tool. Other
 * models only get the path.
 */
export function backendUserImagePrompt(
  content: string | readonly ContentBlock[] | undefined,
  supportsVision: boolean,
): ImagePrompt {
  const images: ImagePart[] = [];
  const notes: string[] = [];
  const blocks = Array.isArray(content) ? (content as readonly ContentBlock[]) : [];
  for (const block of blocks.filter((candidate) => candidate.type === "image")) {
    if (!supportsVision) {
      notes.push(omittedImageNote(block));
      continue;
    }
    const { data, media_type: mimeType } = block.source;
    if (data) images.push({ type: "image", data, mimeType });
    else notes.push(UNREADABLE_IMAGE);
    notes.push(...pathNote(block));
  }
  return { images, context: notes.join("\n\n") };
}

/** Converts a user's message into the agent runtime's form. */
export function backendUserContent(
  content: string | readonly ContentBlock[],
  supportsVision: boolean,
): string | (TextPart | ImagePart)[] {
  if (typeof content === "string") return content;
  const parts: (TextPart | ImagePart)[] = [];
  for (const block of content) {
    if (block.type === "text") parts.push({ type: "text", text: block.text });
    const { images, context } = backendUserImagePrompt([block], supportsVision);
    parts.push(...images);
    if (context) parts.push({ type: "text", text: context });
  }
  return parts.length > 0 ? parts : "";
}

function pathNote({ filePath }: ImageBlock): string[] {
  if (!filePath) return [];
  return [`[图片附件路径：\`${filePath}\`]\n如需将这张图片作为邮件附件或交给工具处理，请使用以上完整路径。`];
}

function omittedImageNote(block: ImageBlock): string {
  return [
    "[图片未发送给当前文本模型。",
    ...pathNote(block),
    "当前模型不支持直接识图；如有可用的视觉或 OCR Skill，可使用该路径读取。否则请告知用户需要切换到支持图片理解的模型。]",
  ].join("\n");
}
