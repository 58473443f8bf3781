import { useCallback, useMemo, useSyncExternalStore } from "react";
import { withAttachmentMarkers } from "../../../shared/attachmentMarkers.ts";
import { makeUserContent } from "../../run/request/userContent.ts";
import { chatInputDraftRepository as drafts } from "../composer/drafts/ChatInputDraftRepository.ts";
import { composeMessage } from "../composer/send/composeMessage.ts";
import type { TurnMessages } from "./MessageGroupProjector.ts";

/**
 * The message that is being sent, as the conversation will show it. Preparing the turn can take a while, during which
 * the user would otherwise not see his message anywhere.
 */
export function useOutgoingTurn(conversationId: string): TurnMessages | undefined {
  const key = drafts.keyFor(conversationId);
  const subscribe = useCallback((listener: () => void) => drafts.subscribe(key, listener), [key]);
  const draft = useSyncExternalStore(subscribe, () => drafts.readOutgoing(key));
  return useMemo(() => {
    if (!draft) return undefined;
    const paths = draft.files.flatMap(({ filePath }) => filePath ?? []);
    const text = withAttachmentMarkers(composeMessage(draft), paths);
    const content = makeUserContent(text, [...draft.images]);
    return [{ id: "outgoing", role: "user", content, timestamp: Date.now() }];
  }, [draft]);
}
