import { memo, type RefObject, useMemo, useState } from "react";
import type { ChatMessage } from "../../../shared/conversation.ts";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import type { ChatScope } from "../../messages/chatScope.ts";
import { MessageGroup } from "../../messages/MessageGroup.tsx";
import { useI18n } from "../../shell/i18n/language.ts";
import { ReachedEdge } from "../ReachedEdge.tsx";
import { HistoryEdge } from "./HistoryEdge.tsx";
import { KeptPlace } from "./KeptPlace.tsx";
import { MessageGroupProjector, type TurnMessages } from "./MessageGroupProjector.ts";
import { ANCHOR_ATTRIBUTE } from "./SemanticScrollAnchorController.ts";
import { useOutgoingTurn } from "./useOutgoingTurn.ts";

/** How many turns are drawn at first. When the reader scrolls up, older ones are added in steps of this size. */
const TURNS_AT_ONCE = 24;

const noMessages: ChatMessage[] = [];

interface MessageListProps {
  conversationId: string;
  /** The element that scrolls the list. */
  containerRef: RefObject<HTMLElement | null>;
}

/** The turns of a conversation. It opens with the newest ones; the older ones come as the reader goes up. */
export function MessageList({ conversationId, containerRef }: MessageListProps) {
  const { locale } = useI18n();
  const messages = useChatStore(({ conversations }) => conversations[conversationId]?.messages ?? noMessages);
  const workspacePath = useChatStore(
    ({ conversationIndex }) => conversationIndex.get(conversationId)?.workspacePath ?? null,
  );
  const outputsRev = useChatStore((state) => state.outputsRev[conversationId] ?? 0);
  const [projector] = useState(() => new MessageGroupProjector());
  const turns = useMemo(() => projector.project(messages), [projector, messages]);
  const outgoing = useOutgoingTurn(conversationId);
  const [undrawn, setUndrawn] = useState(() => Math.max(0, turns.length - TURNS_AT_ONCE));
  // Messages may have been deleted since `undrawn` was set.
  const start = Math.min(undrawn, Math.max(0, turns.length - 1));
  const drawn = turns.slice(start);
  const firstRow = drawn[0]?.[0]?.id;

  return (
    <KeptPlace containerRef={containerRef} firstRow={firstRow}>
      {start > 0 ? (
        <ReachedEdge key={firstRow} onReach={() => setUndrawn(Math.max(0, start - TURNS_AT_ONCE))} />
      ) : (
        <HistoryEdge conversationId={conversationId} isEmpty={turns.length === 0 && !outgoing} />
      )}
      {drawn.map((turn) => (
        <Turn
          // The language is part of the `key`, since a memoised turn would otherwise keep the texts of the old one.
          key={`${locale} ${turn[0]?.id}`}
          messages={turn}
          conversationId={conversationId}
          workspacePath={workspacePath}
          outputsRev={outputsRev}
        />
      ))}
      {outgoing && <Turn messages={outgoing} workspacePath={workspacePath} outputsRev={0} />}
    </KeptPlace>
  );
}

const Turn = memo(function Turn({ messages, ...scope }: ChatScope & { messages: TurnMessages }) {
  return (
    <div ref={restWhenUnseen} className="turn" {...{ [ANCHOR_ATTRIBUTE]: messages[0]?.id }}>
      <MessageGroup messages={messages} {...scope} />
    </div>
  );
});

/**
 * Makes the browser skip the layout of turns that are far out of sight. Each turn is laid out once before, so that its
 * height is known: otherwise the page would jump whenever the reader comes to one.
 */
function restWhenUnseen(turn: HTMLElement | null): void {
  const afterFrame = (next: () => void) => requestAnimationFrame(() => requestAnimationFrame(next));
  if (turn) afterFrame(() => turn.style.setProperty("content-visibility", "auto"));
}
