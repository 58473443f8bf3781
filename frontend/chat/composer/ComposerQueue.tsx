import { queuedChatMessages } from "../../run/admission/QueuedChatMessageStore.ts";
import { QueuedMessages } from "../queue/QueuedMessages.tsx";
import { returnQueuedMessage } from "../queue/returnQueuedMessage.ts";
import { useMessageQueue } from "../queue/useMessageQueue.ts";
import type { PinToBottom } from "./send/runTurn.ts";

interface ComposerQueueProps {
  conversationId: string;
  isRunning: boolean;
  pinToBottom?: PinToBottom;
  /** Called when a queued message has been put back into the editor. */
  onEdited: () => void;
}

export function ComposerQueue({ conversationId, isRunning, pinToBottom, onEdited }: ComposerQueueProps) {
  const { messages, resume } = useMessageQueue(conversationId, pinToBottom);
  return (
    <QueuedMessages
      messages={messages}
      isRunning={isRunning}
      onEdit={(message) => {
        returnQueuedMessage(message);
        onEdited();
      }}
      onRemove={(id) => queuedChatMessages.remove(conversationId, id)}
      onResume={resume}
    />
  );
}
