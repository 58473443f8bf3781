import { useChatStore } from "../conversations/chat/chatStore.ts";
import { lateView } from "../shell/ui/lateView.tsx";
import { WelcomePage } from "./welcome/WelcomePage.tsx";

const ConversationView = lateView(async () => (await import("./ConversationView.tsx")).ConversationView);

/**
 * Shows the conversation with this id, or without an id the open one. If none is open, shows the welcome page, on which
 * a new one begins.
 */
export function ChatView({ conversationId: ownId }: { conversationId?: string }) {
  const openId = useChatStore(({ activeConversationId }) => activeConversationId);
  const conversationId = ownId ?? openId;
  if (!conversationId) return <WelcomePage />;
  return <ConversationView key={conversationId} conversationId={conversationId} />;
}
