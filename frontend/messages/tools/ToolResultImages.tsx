import { useMemo } from "react";
import type { ChatToolCall } from "../../../shared/conversation.ts";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { useChatScope } from "../chatScope.ts";
import { InteractiveImage } from "../images/InteractiveImage.tsx";
import { resultImages, withoutDrawn } from "./resultImages.ts";

interface ToolResultImagesProps {
  toolCalls: readonly ChatToolCall[];
  /** The text below the images. An image that it shows itself is left out here. */
  answer: string;
}

export function ToolResultImages({ toolCalls, answer }: ToolResultImagesProps) {
  const { conversationId = "" } = useChatScope();
  const returned = useMemo(() => {
    const getMessages = () => useChatStore.getState().conversations[conversationId]?.messages ?? [];
    return resultImages(toolCalls, getMessages);
  }, [toolCalls, conversationId]);
  const images = withoutDrawn(returned, answer);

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
