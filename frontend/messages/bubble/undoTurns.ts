import type { ChatMessage } from "../../../shared/conversation.ts";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { type ReplacedTurns, turnsReplaced } from "../../conversations/chat/replacedTurns.ts";
import { waitForBackendChatIdle } from "../../run/backendChat.ts";
import { format, getI18n } from "../../shell/i18n/language.ts";
import { useToastStore } from "../../shell/toasts/toastStore.ts";

/** Long enough to begin to read the new answer. */
const UNDO_EDIT_MS = 60_000;

const messagesOf = (conversationId: string) =>
  useChatStore.getState().conversations[conversationId]?.messages ?? [];

/** How many turns stand behind that of the first message. */
export function countLaterTurns([first, ...others]: ChatMessage[]): number {
  const turns = others.flatMap(({ id, role, loopId }) => (role === "user" ? (loopId ?? id) : []));
  return new Set(turns.filter((turn) => turn !== first?.loopId)).size;
}

turnsReplaced.on(({ conversationId, ...replaced }) => {
  const count = countLaterTurns(replaced.messages);
  if (count === 0) return;
  const title = format(getI18n().chat.laterTurnsRemoved, { count });
  offerUndo(conversationId, title, () => void takeBack(conversationId, replaced), UNDO_EDIT_MS);
});

async function takeBack(conversationId: string, replaced: ReplacedTurns): Promise<void> {
  const { conversations, cancelStreaming, restoreReplaced } = useChatStore.getState();
  if (conversations[conversationId]?.status === "running") cancelStreaming(conversationId);
  await waitForBackendChatIdle(conversationId);
  restoreReplaced(conversationId, replaced);
}

/** To be called once these messages have left a conversation that had `before`. */
export function offerToRestore(conversationId: string, before: ChatMessage[]): void {
  const left = new Set(messagesOf(conversationId).map(({ id }) => id));
  offerUndo(conversationId, getI18n().chat.messageDeleted, () => {
    const messages = [...messagesOf(conversationId)];
    for (const [place, message] of before.entries()) {
      if (left.has(message.id)) continue;
      const neighbour = before[place - 1] ?? before.slice(1).find(({ id }) => left.has(id));
      const position = messages.findIndex(({ id }) => id === neighbour?.id);
      messages.splice(place === 0 ? Math.max(position, 0) : position + 1, 0, message);
    }
    useChatStore.getState().restoreMessages(conversationId, messages);
  });
}

/** Until something new is said there: the model would answer to what the user sees. */
function offerUndo(conversationId: string, title: string, undo: () => void, duration?: number): void {
  const { addToast, removeToast } = useToastStore.getState();
  const newestTurn = () => messagesOf(conversationId).at(-1)?.loopId;
  const turn = newestTurn();
  const stop = useChatStore.subscribe(() => newestTurn() !== turn && end());
  const end = () => {
    stop();
    removeToast(toastId);
  };
  const onClick = () => {
    end();
    undo();
  };
  const actions = [{ label: getI18n().sidebar.undoDelete, onClick }];
  const toastId = addToast({ type: "info", title, duration, actions });
}
