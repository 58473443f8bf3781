import { queuedChatMessages } from "../../run/admission/QueuedChatMessageStore.ts";
import { QueuedMessages } from "../queue/QueuedMessages.tsx";
import { useMessageQueue } from "../queue/useMessageQueue.ts";
import { EMPTY_DRAFT } from "./drafts/ChatInputDraft.ts";
import { chatInputDraftRepository as drafts } from "./drafts/ChatInputDraftRepository.ts";
import type { PinToBottom } from "./send/runTurn.ts";

interface ComposerQueueProps {
  conversationId: string;
  isRunning: boolean;
  pinToBottom?: PinToBottom;
  /** A message has come back into the editor. */
  onEdited: () => void;
}

export function ComposerQueue({ conversationId, isRunning, pinToBottom, onEdited }: ComposerQueueProps) {
  const { messages, resume } = useMessageQueue(conversationId, pinToBottom);
  return (
    <QueuedMessages
      messages={messages}
      isRunning={isRunning}
      onEdit={({ id }) => {
        const message = queuedChatMessages.remove(conversationId, id);
        if (!message) return;
        const { text, images, files } = message;
        drafts.putBack(drafts.keyFor(conversationId), { ...EMPTY_DRAFT, text, images, files });
        onEdited();
      }}
      onRemove={(id) => queuedChatMessages.remove(conversationId, id)}
      onResume={resume}
    />
  );
}
