import { ArrowDown } from "lucide-react";
import { useEffect } from "react";
import { useI18n } from "../shell/i18n/language.ts";
import { IconButton } from "../shell/ui/IconButton.tsx";
import { AnswerStatus } from "./AnswerStatus.tsx";
import { Composer } from "./composer/Composer.tsx";
import { MessageList } from "./list/MessageList.tsx";
import { useAutoScroll } from "./list/useAutoScroll.ts";
import { ConversationOverview } from "./overview/ConversationOverview.tsx";
import { chatScrollCoordinator } from "./queue/ChatScrollCoordinator.ts";
import { TodoProgressPanel } from "./todos/TodoProgressPanel.tsx";

/** A conversation's messages, and the composer, which covers the lower end of the list. */
export function ConversationView({ conversationId }: { conversationId: string }) {
  const { t } = useI18n();
  const {
    containerRef,
    contentRef,
    overlayRef,
    isAtBottom,
    hasOverflow,
    scrollToBottom,
    leaveEnd,
    pinToBottomForSubmission,
  } = useAutoScroll();
  useEffect(
    () => chatScrollCoordinator.subscribe((id) => id === conversationId && scrollToBottom()),
    [conversationId, scrollToBottom],
  );
  return (
    <div className="@container relative min-h-0 flex-1">
      <div ref={containerRef} className="message-list overlay-scroll">
        <div ref={contentRef}>
          <MessageList conversationId={conversationId} containerRef={containerRef} />
        </div>
      </div>
      <ConversationOverview
        conversationId={conversationId}
        viewportRef={containerRef}
        contentRef={contentRef}
        overlayRef={overlayRef}
        onNavigate={leaveEnd}
      />
      <AnswerStatus key={conversationId} conversationId={conversationId} />
      <div ref={overlayRef} className="composer-dock">
        {!isAtBottom && hasOverflow && (
          <IconButton
            label={t.chatExtras.history.jumpToLatest}
            variant="outline"
            className="jump-to-latest"
            onClick={scrollToBottom}
          >
            <ArrowDown size={16} />
          </IconButton>
        )}
        <TodoProgressPanel conversationId={conversationId} />
        <Composer conversationId={conversationId} pinToBottomForSubmission={pinToBottomForSubmission} />
      </div>
    </div>
  );
}
