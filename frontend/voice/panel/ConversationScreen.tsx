import { useEffect, useMemo, useRef, useState } from "react";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { useTodoProjectionStore } from "../../conversations/todos/todoProjectionStore.ts";
import { ChatScopeContext } from "../../messages/chatScope.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { compactPanelTexts } from "../../shell/i18n/texts/compactPanel.ts";
import { Button } from "../../shell/ui/Button.tsx";
import type { CompactPanel } from "./CompactPanel.ts";
import { CompactConversationView } from "./conversation/CompactConversationView.tsx";

/** While the column is scrolled to within this many pixels of its end, it follows new content. */
const NEAR_END = 60;

export function ConversationScreen({
  panel,
  conversationId,
}: {
  panel: CompactPanel;
  conversationId: string;
}) {
  const { conversation: texts } = useTexts(compactPanelTexts);
  const conversation = useChatStore(({ conversations }) => conversations[conversationId]);
  const outputsRev = useChatStore((state) => state.outputsRev[conversationId] ?? 0);
  const todos = useTodoProjectionStore(({ snapshots }) => snapshots[conversationId]?.items);
  const workspacePath = conversation?.workspacePath ?? null;
  const scope = useMemo(
    () => ({ conversationId, workspacePath, outputsRev }),
    [conversationId, workspacePath, outputsRev],
  );
  const { column, isAtEnd, toEnd } = useFollowedEnd();
  useEffect(() => {
    // A link opens its target behind the panel, so the panel closes.
    const leave = ({ target }: Event) => (target as Element).closest(".markdown a") && panel.close();
    const box = column.current;
    box?.addEventListener("click", leave);
    return () => box?.removeEventListener("click", leave);
  }, [column, panel]);
  return (
    <ChatScopeContext value={scope}>
      <div ref={column} className="overlay-scroll relative min-h-0 w-full flex-1">
        <div className="mx-auto flex w-full max-w-220 flex-col gap-8 px-6 py-6">
          {conversation && (
            <CompactConversationView panel={panel} conversation={conversation} todos={todos} />
          )}
        </div>
      </div>
      {!isAtEnd && (
        <Button variant="outline" className="-mt-14 mb-4 h-10 rounded-full px-5 shadow-menu" onClick={toEnd}>
          {texts.backToLatest}
        </Button>
      )}
    </ChatScopeContext>
  );
}

/** Keeps the end of the conversation in sight until the user scrolls up. */
function useFollowedEnd() {
  const column = useRef<HTMLDivElement>(null);
  const [isAtEnd, setIsAtEnd] = useState(true);
  const follows = useRef(true);
  const toEnd = () => column.current?.scrollTo({ top: column.current.scrollHeight });
  useEffect(() => {
    const box = column.current;
    const content = box?.firstElementChild;
    if (!box || !content) return;
    const resized = new ResizeObserver(() => {
      if (follows.current) box.scrollTop = box.scrollHeight;
    });
    const scrolled = () => {
      follows.current = box.scrollHeight - box.scrollTop - box.clientHeight < NEAR_END;
      setIsAtEnd(follows.current);
    };
    resized.observe(content);
    resized.observe(box);
    box.addEventListener("scroll", scrolled, { passive: true });
    return () => {
      resized.disconnect();
      box.removeEventListener("scroll", scrolled);
    };
  }, []);
  return { column, isAtEnd, toEnd };
}
