import { ArrowUp, Square } from "lucide-react";
import type { ReactNode } from "react";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { hasContent } from "./drafts/ChatInputDraft.ts";
import { useDraft } from "./drafts/useDraft.ts";

interface SendControlProps {
  /** Set while its turn can be stopped. */
  runningConversationId?: string;
  draftKey: string;
  disabled: boolean;
  onSend: () => void;
  /** Stands at the left of the buttons. */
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
          onClick={() => useChatStore.getState().cancelStreaming(runningConversationId)}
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
          // The second press of a double click on "Stop" would send what that has just put back.
          onClick={({ detail }) => detail < 2 && onSend()}
        >
          <ArrowUp size={17} />
        </Button>
      )}
    </div>
  );
}
