/*
 * Picks what stands at the upper end of the loaded turns, going by the store's history window for
 * the conversation. The checks run in a fixed order: a failed read, older messages still to load,
 * unreadable lines, an empty conversation. The first that applies decides alone, so the later ones
 * can take for granted that the earlier ones are false.
 */
import { RotateCw, TriangleAlert } from "lucide-react";
import type { ReactNode } from "react";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { EmptyState } from "../../shell/ui/EmptyState.tsx";
import { LoadingState } from "../../shell/ui/LoadingState.tsx";
import { ReachedEdge } from "../ReachedEdge.tsx";

interface HistoryEdgeProps {
  conversationId: string;
  /** No turn of the conversation is loaded. */
  isEmpty: boolean;
}

/**
 * Stands above the oldest loaded turn. It loads older ones when the reader comes near, and tells him when messages
 * could not be read.
 */
export function HistoryEdge({ conversationId, isEmpty }: HistoryEdgeProps) {
  const { t } = useI18n();
  const texts = t.chatExtras.history;
  const window = useChatStore(({ historyWindows }) => historyWindows[conversationId]);
  if (!window) return null;
  const loadOlder = () => void useChatStore.getState().loadOlderMessages(conversationId);
  // Comes before `hasMore`, so that after a failure no `ReachedEdge` is drawn and the next attempt
  // waits for a click.
  if (window.failed) {
    return (
      <Notice>
        {texts.unreadable}
        <Button variant="outline" size="sm" onClick={loadOlder}>
          <RotateCw size={13} />
          {t.common.retry}
        </Button>
      </Notice>
    );
  }
  // A changed `beforeOffset` is a new `key`, which mounts a fresh `ReachedEdge` for the next
  // batch.
  if (window.hasMore) {
    return (
      <>
        <ReachedEdge key={window.beforeOffset} onReach={loadOlder} />
        <LoadingState className="turn" />
      </>
    );
  }
  // Checked before `isEmpty`, so a conversation with no readable line is reported as damaged, not
  // as empty.
  if (window.unreadableLines > 0) return <Notice>{texts.damaged}</Notice>;
  return isEmpty ? <EmptyState title={texts.empty} className="empty-conversation" /> : null;
}

function Notice({ children }: { children: ReactNode }) {
  return (
    <div role="status" className="turn flex items-center gap-2 text-list text-secondary">
      <TriangleAlert size={15} className="shrink-0 text-warning" />
      {children}
    </div>
  );
}
