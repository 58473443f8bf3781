import { ArrowUp, Square } from "lucide-react";
import type { MouseEvent, ReactNode } from "react";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { hasContent } from "./drafts/ChatInputDraft.ts";
import { useDraft } from "./drafts/useDraft.ts";

interface SendControlProps {
  /** The composer's conversation, while it has a turn that can be stopped. */
  runningConversationId?: string;
  draftKey: string;
  disabled: boolean;
  onSend: () => void;
  /** Controls that stand at the left of the buttons. */
  children?: ReactNode;
}

export function SendControl({
  runningConversationId,
  draftKey,
  disabled,
  onSend,
  children,
}: SendControlProps) {
  const { t } = useI18n();
  const { send, queue, stop } = t.chatExtras.composer;
  const canSend = useDraft(draftKey, hasContent);
  const sendLabel = runningConversationId ? queue : send;
  return (
    <div className="ml-auto flex shrink-0 gap-2">
      {children}
      {runningConversationId && (
        <Button
          variant="outline"
          size="icon"
          aria-label={stop}
          title={stop}
          className="rounded-card"
          onClick={firstPress(() => useChatStore.getState().cancelStreaming(runningConversationId))}
        >
          <Square size={11} fill="currentColor" />
        </Button>
      )}
      {(canSend || !runningConversationId) && (
        <Button
          size="icon"
          aria-label={sendLabel}
          title={sendLabel}
          disabled={disabled || !canSend}
          className="rounded-card"
          onClick={firstPress(onSend)}
        >
          <ArrowUp size={17} />
        </Button>
      )}
    </div>
  );
}

/**
 * Ignores the second press of a double click. "Send" and "Stop" take each other's place, so it would undo the first.
 */
function firstPress(act: () => void) {
  return ({ detail }: MouseEvent) => detail < 2 && act();
}
