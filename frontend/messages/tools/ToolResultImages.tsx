import { useMemo } from "react";
import type { ChatMessage, ChatToolCall } from "../../../shared/conversation.ts";
import { baseName } from "../../../shared/fileNames.ts";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { textOf } from "../../conversations/messages/loadedMessages.ts";
import { useChatScope } from "../chatScope.ts";
import { InteractiveImage } from "../images/InteractiveImage.tsx";

/** Its pictures of the screen are for the model. */
const SCREEN_CONTROL_TOOL = "computer";

/** The images that tools returned, except those that the user has given himself. */
export function ToolResultImages({ toolCalls }: { toolCalls: readonly ChatToolCall[] }) {
  const { conversationId = "" } = useChatScope();
  const images = useMemo(() => {
    const calls = toolCalls.filter(
      (call) => imagesOfResult(call).length > 0 && !call.hideScreenshot && call.name !== SCREEN_CONTROL_TOOL,
    );
    if (calls.length === 0) return [];
    const messages = useChatStore.getState().conversations[conversationId]?.messages ?? [];
    return calls.filter((call) => !isUserProvided(call, messages)).flatMap(imagesOfResult);
  }, [toolCalls, conversationId]);

  if (images.length === 0) return null;
  return (
    <div className="flex flex-wrap gap-2">
      {images.map((source, place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: two calls may return the same image
        <InteractiveImage key={place} source={source} />
      ))}
    </div>
  );
}

function imagesOfResult({ resultContent = [] }: ChatToolCall): string[] {
  return resultContent.flatMap((block) => {
    if (block.type !== "image") return [];
    // Only conversations of earlier versions hold the bytes themselves.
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
