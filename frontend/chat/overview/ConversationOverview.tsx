import { type RefObject, useEffect, useMemo, useState } from "react";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { MessageGroupProjector } from "../list/MessageGroupProjector.ts";
import { ConversationOverviewProjector } from "./ConversationOverviewProjector.ts";
import { ConversationOverviewRuler } from "./ConversationOverviewRuler.tsx";

const GAP_ABOVE_COMPOSER_PX = 24;

interface ConversationOverviewProps {
  conversationId: string;
  viewportRef: RefObject<HTMLElement | null>;
  contentRef: RefObject<HTMLElement | null>;
  /** The element with the composer, which covers the lower end of the messages. The rail ends above it. */
  overlayRef: RefObject<HTMLElement | null>;
  onNavigate: () => void;
}

/**
 * The rail beside a conversation, with a marker for each turn. It reads the messages itself, so that streamed text does
 * not redraw the whole conversation view.
 */
export function ConversationOverview({ conversationId, overlayRef, ...ruler }: ConversationOverviewProps) {
  const messages = useChatStore(({ conversations }) => conversations[conversationId]?.messages);
  const [groups] = useState(() => new MessageGroupProjector());
  const [overview] = useState(() => new ConversationOverviewProjector());
  const items = useMemo(() => overview.project(groups.project(messages ?? [])), [groups, overview, messages]);
  const [overlayHeight, setOverlayHeight] = useState(0);
  useEffect(() => {
    const overlay = overlayRef.current;
    if (!overlay) return;
    const observer = new ResizeObserver(() => setOverlayHeight(overlay.offsetHeight));
    observer.observe(overlay);
    return () => observer.disconnect();
  }, [overlayRef]);
  return (
    <ConversationOverviewRuler {...ruler} items={items} bottomInset={overlayHeight + GAP_ABOVE_COMPOSER_PX} />
  );
}
