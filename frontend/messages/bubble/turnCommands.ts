import type { ChatMessage, ChatUserMessage, ImageBlock } from "../../../shared/conversation.ts";
import type { ChatImageAttachment } from "../../../shared/conversationFiles.ts";
import { baseName } from "../../../shared/fileNames.ts";
import { generateId } from "../../../shared/generateId.ts";
import { originOf, rightsOf } from "../../../shared/runRights.ts";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { textOf } from "../../conversations/messages/loadedMessages.ts";
import type { BackendChatOptions } from "../../run/BackendChatOptions.ts";
import { runBackendChat, waitForBackendChatIdle } from "../../run/backendChat.ts";
import { RunRefusedError } from "../../run/RunRefusedError.ts";
import { requestFrontendConfirmation } from "../../shell/confirmation/FrontendConfirmationService.ts";
import { format, getI18n } from "../../shell/i18n/language.ts";
import { showFailure } from "../../shell/toasts/showFailure.ts";
import { reattachRoutingPrefix } from "../user/routingPrefix.ts";

export function imagesOf({ content }: ChatMessage): ImageBlock[] {
  return typeof content === "string" ? [] : content.filter((block) => block.type === "image");
}

/**
 * Edited texts that no model has answered yet, by message id. When such a message is drawn again, its editor opens with
 * the edited text.
 */
export const unansweredEdits = new Map<string, string>();

/**
 * Runs a turn that replaces a user message and everything after it. When no model answers, everything stays, the user
 * is told why, and the result is false.
 */
export async function resend(
  conversationId: string,
  message: ChatUserMessage,
  text: string,
): Promise<boolean> {
  unansweredEdits.set(message.id, text);
  const sent = reattachRoutingPrefix(text, message);
  const isAnswered = await replaceTurn(conversationId, message, sent, imagesOf(message));
  if (isAnswered) unansweredEdits.delete(message.id);
  return isAnswered;
}

/** Whether the answer's turn has called tools. If it were run again, it would repeat whatever they did. */
export function hasActed(messages: readonly ChatMessage[], answer: ChatMessage): boolean {
  return messages.some(
    (message) =>
      message.role === "assistant" &&
      (message.id === answer.id || isSameTurn(message, answer)) &&
      Boolean(message.toolCalls?.length),
  );
}

/** Has the model go on where a turn broke off. */
export async function goOn(conversationId: string): Promise<void> {
  await startTurn(conversationId, getI18n().chat.goOn);
}

/** Has the turn's user message answered again. This removes the old answer and all later turns. */
export async function regenerate(conversationId: string, answer: ChatMessage): Promise<void> {
  const questions = questionsOf(answer, messagesOf(conversationId));
  const [first] = questions;
  if (!first) return;
  // All user messages of the turn are sent as one: what the user added while it was running belongs to the question.
  const text = questions.map(textOf).join("\n\n");
  await replaceTurn(conversationId, first, reattachRoutingPrefix(text, first), questions.flatMap(imagesOf));
}

function questionsOf(answer: ChatMessage, messages: ChatMessage[]): ChatUserMessage[] {
  const users = messages.filter((message) => message.role === "user");
  const ofTurn = users.filter((message) => isSameTurn(message, answer));
  if (ofTurn.length > 0) return ofTurn;
  const place = messages.findIndex(({ id }) => id === answer.id);
  const nearest = users.findLast((message) => messages.indexOf(message) < place);
  return nearest ? [nearest] : [];
}

/** Deleting a user message also deletes its answers. Deleting an answer leaves the user message. */
export function deleteFromTurn(conversationId: string, message: ChatMessage): void {
  const { deleteLoopMessages, deleteMessage } = useChatStore.getState();
  if (message.role === "user" && message.loopId) {
    deleteLoopMessages(conversationId, message.loopId);
    return;
  }
  const answers = messagesOf(conversationId).filter(
    (other) => other.role === "assistant" && isSameTurn(other, message),
  );
  for (const { id } of answers.length > 0 ? answers : [message]) deleteMessage(conversationId, id);
}

function messagesOf(conversationId: string): ChatMessage[] {
  return useChatStore.getState().conversations[conversationId]?.messages ?? [];
}

/** How many turns follow the turn of the first message. */
function countLaterTurns([first, ...others]: ChatMessage[]): number {
  const turns = others.flatMap(({ id, role, loopId }) => (role === "user" ? (loopId ?? id) : []));
  return new Set(turns.filter((turn) => turn !== first?.loopId)).size;
}

function isSameTurn(a: ChatMessage, b: ChatMessage): boolean {
  return a.loopId !== undefined && a.loopId === b.loopId;
}

async function replaceTurn(
  conversationId: string,
  replaced: ChatUserMessage,
  text: string,
  images: ImageBlock[],
): Promise<boolean> {
  const messages = messagesOf(conversationId);
  const count = countLaterTurns(messages.slice(messages.findIndex(({ id }) => id === replaced.id)));
  const { laterTurnsLeave, laterTurnsLeaveMessage, laterTurnsLeaveConfirm } = getI18n().chat;
  // While an answer is being written, the new turn is refused and nothing removed, so there is nothing to confirm.
  const isRunning = useChatStore.getState().conversations[conversationId]?.status === "running";
  const isSure =
    count === 0 ||
    isRunning ||
    (await requestFrontendConfirmation({
      title: laterTurnsLeave,
      message: format(laterTurnsLeaveMessage, { count }),
      confirmText: laterTurnsLeaveConfirm,
    }));
  if (!isSure) return false;
  const origin = originOf(replaced);
  // A message from somebody else does not gain the user's rights when he has it answered again. An outreach that the
  // user has started keeps its own rights.
  const kind = rightsOf(origin).speaksForUser ? "user" : "others";
  return startTurn(conversationId, text, {
    replaceFrom: replaced.id,
    images: images.map(toAttachment),
    origin: origin?.kind === "campaign" ? origin : { kind, sentMeanwhile: origin?.sentMeanwhile },
  });
}

async function startTurn(
  conversationId: string,
  text: string,
  options?: BackendChatOptions,
): Promise<boolean> {
  const { status } = useChatStore.getState().conversations[conversationId] ?? {};
  const newest = messagesOf(conversationId).at(-1)?.id;
  // An answer looks complete a moment before its run has ended, and until then a new run would be refused.
  if (status !== "running") await waitForBackendChatIdle(conversationId);
  // While this turn waited for the last run to end, another one has begun, for example by the first press of a double
  // click.
  if (messagesOf(conversationId).at(-1)?.id !== newest) return false;
  try {
    await runBackendChat(conversationId, text, options);
  } catch (error) {
    // Any failure other than a refusal is shown in the answer itself.
    if (!(error instanceof RunRefusedError)) return true;
    reportRefusal(error);
    return false;
  }
  return true;
}

function reportRefusal({ reason, message }: RunRefusedError): void {
  const { resendRefused, resendBusy } = getI18n().chat;
  if (reason !== "stopped") showFailure(resendRefused, reason === "busy" ? resendBusy : message);
}

function toAttachment({ source, filePath }: ImageBlock): ChatImageAttachment {
  return {
    id: filePath ? baseName(filePath).replace(/\.[^.]*$/, "") : generateId(),
    data: source.data,
    mediaType: source.media_type,
    filePath,
    reuseFilePath: filePath !== undefined,
  };
}
