import { useMemo } from "react";
import type { ChatToolCall } from "../../../shared/conversation.ts";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { useChatScope } from "../chatScope.ts";
import { InteractiveImage } from "../images/InteractiveImage.tsx";
import { resultImages } from "./resultImages.ts";

export function ToolResultImages({ toolCalls }: { toolCalls: readonly ChatToolCall[] }) {
  const { conversationId = "" } = useChatScope();
  const images = useMemo(
    () =>
      resultImages(toolCalls, () => useChatStore.getState().conversations[conversationId]?.messages ?? []),
    [toolCalls, conversationId],
  );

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
