import type { ChatMessage, ChatToolCall } from "../../../shared/conversation.ts";
import { baseName } from "../../../shared/fileNames.ts";
import { percentDecoded } from "../../../shared/percentDecoded.ts";
import { textOf } from "../../conversations/messages/loadedMessages.ts";

/** The tool whose screenshots are for the model alone. */
const SCREEN_CONTROL_TOOL = "computer";

/** The addresses or paths of the images that tools returned, except those that the user has given himself. */
export function resultImages(
  toolCalls: readonly ChatToolCall[],
  getMessages: () => readonly ChatMessage[],
): string[] {
  const calls = toolCalls.filter(
    (call) => imagesOf(call).length > 0 && !call.hideScreenshot && call.name !== SCREEN_CONTROL_TOOL,
  );
  if (calls.length === 0) return [];
  const messages = getMessages();
  return calls.filter((call) => !isUserProvided(call, messages)).flatMap(imagesOf);
}

/** Leaves out the images that the answer shows itself: models like to put them there, too. */
export function withoutDrawn(images: readonly string[], answer: string): readonly string[] {
  if (images.length === 0) return images;
  const drawn = [...answer.matchAll(/!\[[^\]\n]*\]\(([^\n]*)/g)].map(([, target = ""]) =>
    percentDecoded(target),
  );
  return images.filter((image) => !drawn.some((target) => target.includes(baseName(image))));
}

function imagesOf({ resultContent = [] }: ChatToolCall): string[] {
  return resultContent.flatMap((block) => {
    if (block.type !== "image") return [];
    // Only conversations that were stored by earlier versions hold the picture itself. Newer ones name its file.
    const { data, media_type } = block.source;
    return data ? `data:${media_type};base64,${data}` : (block.filePath ?? []);
  });
}

function isUserProvided({ input }: ChatToolCall, messages: readonly ChatMessage[]): boolean {
  const name = typeof input.path === "string" ? baseName(input.path) : "";
  if (!name) return false;
  return messages.some(
    (message) =>
      message.role === "user" &&
      (textOf(message).includes(name) ||
        (typeof message.content !== "string" &&
          message.content.some(
            (block) => block.type === "image" && baseName(block.filePath ?? "") === name,
          ))),
  );
}
