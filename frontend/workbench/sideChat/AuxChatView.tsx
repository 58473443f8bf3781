import { CornerDownLeft } from "lucide-react";
import { useEffect, useRef } from "react";
import type { AuxWorkbenchTab } from "../../../shared/browserPanel.ts";
import type { ChatMessage } from "../../../shared/conversation.ts";
import { ChatView } from "../../chat/ChatView.tsx";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { workbenchTexts } from "../../shell/i18n/texts/workbench.ts";
import { Button } from "../../shell/ui/Button.tsx";

/** A side chat: a conversation beside the open one. A button puts its latest answer into the open one's composer. */
export default function AuxChatView({ tab }: { tab: AuxWorkbenchTab }) {
  const { workbench } = useTexts(workbenchTexts);
  const { auxConversationId: id } = tab;
  const isLoaded = useChatStore(({ conversations }) => id in conversations);
  const latestAnswer = useChatStore(({ conversations }) => latestAnswerOf(conversations[id]?.messages ?? []));
  const view = useRef<HTMLElement>(null);
  useEffect(() => {
    // Side chats are unloaded like other conversations while the user works elsewhere.
    if (!isLoaded) void useChatStore.getState().loadConversation(id);
  }, [id, isLoaded]);
  useEffect(() => {
    // A new side chat takes the keyboard, since the user wants to write. An old one leaves it where it is.
    const isNew = useChatStore.getState().conversations[id]?.messages.length === 0;
    if (isNew) view.current?.querySelector<HTMLElement>("[contenteditable]")?.focus();
  }, [id]);
  return (
    <section ref={view} data-side-chat aria-label={tab.title} className="flex min-h-0 flex-1 flex-col">
      <header className="workbench-header">
        <h2 className="min-w-0 flex-1 truncate text-list text-secondary">
          {tab.title}
          <span className="ml-2 text-muted text-note">{workbench.auxChatLifetime}</span>
        </h2>
        <Button
          variant="ghost"
          size="sm"
          title={workbench.auxChatBringBack}
          disabled={!latestAnswer}
          onClick={() => useChatStore.getState().setPendingInput(latestAnswer)}
        >
          <CornerDownLeft size={14} />
          {workbench.auxChatBringBack}
        </Button>
      </header>
      {isLoaded && <ChatView conversationId={id} />}
    </section>
  );
}

export function latestAnswerOf(messages: readonly ChatMessage[]): string {
  const answer = messages.findLast(({ role, isSystem }) => role === "assistant" && !isSystem);
  const { content = "" } = answer ?? {};
  if (typeof content === "string") return content.trim();
  return content
    .flatMap((part) => (part.type === "text" ? part.text : []))
    .join("\n")
    .trim();
}
