import { isAttachmentCopy } from "../../../shared/attachmentName.ts";
import { markdownReader } from "../../../shared/markdownToHtml.ts";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { textOf } from "../../conversations/messages/loadedMessages.ts";
import { readConversationImage } from "../../conversations/outputs/outputSnapshots.ts";
import type { PagePicture } from "../../conversations/share/page/PageData.ts";
import type { ShareBundle } from "../../conversations/share/ShareBundle.ts";
import { isDataImage, isWebImage, localPathFromImageSource } from "../../messages/images/imageSources.ts";
import { toBase64 } from "../../shell/base64.ts";

const MAX_PICTURE_BYTES = 5 * 1024 * 1024;
const MAX_TOTAL_BYTES = 20 * 1024 * 1024;

/**
 * Reads the files that the answers show as pictures. Pictures that the user has attached are left out: they stay on
 * this computer.
 */
export async function readPictures({ conversation, messages }: ShareBundle): Promise<PagePicture[]> {
  const { id } = conversation;
  const workspacePath = useChatStore.getState().conversationIndex.get(id)?.workspacePath ?? null;
  const answers = messages.filter(({ role }) => role === "assistant");
  const sources = new Set(answers.flatMap((answer) => localSourcesIn(textOf(answer))));
  const pictures: PagePicture[] = [];
  let room = MAX_TOTAL_BYTES;
  for (const source of sources) {
    const path = localPathFromImageSource(source);
    const image = await readConversationImage(id, path, workspacePath).catch(() => undefined);
    const size = image?.blob.size ?? 0;
    if (!image || size > Math.min(room, MAX_PICTURE_BYTES)) continue;
    if (image.source.status === "available" && isAttachmentCopy(image.source.path)) continue;
    room -= size;
    const data = toBase64(new Uint8Array(await image.blob.arrayBuffer()));
    pictures.push({ source, data, mimeType: image.blob.type });
  }
  return pictures;
}

function localSourcesIn(text: string): string[] {
  return markdownReader
    .parse(text, {})
    .flatMap(({ children }) => children ?? [])
    .flatMap((token) => (token.type === "image" ? String(token.attrGet("src") ?? "") : []))
    .filter((source) => source !== "" && !isWebImage(source) && !isDataImage(source));
}
