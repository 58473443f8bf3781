import { useChatStore } from "../conversations/chat/chatStore.ts";
import { lateView } from "../shell/ui/lateView.tsx";
import { WelcomePage } from "./welcome/WelcomePage.tsx";

const ConversationView = lateView(async () => (await import("./ConversationView.tsx")).ConversationView);

/** The open conversation, or the page where a new one begins. */
export function ChatView() {
  const conversationId = useChatStore(({ activeConversationId }) => activeConversationId);
  if (!conversationId) return <WelcomePage />;
  return <ConversationView key={conversationId} conversationId={conversationId} />;
}
