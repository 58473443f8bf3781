import type { ChatFileAttachment, ChatImageAttachment } from "../../../../shared/conversationFiles.ts";
import { runBackendChat } from "../../../run/backendChat.ts";
import { RunRefusedError } from "../../../run/RunRefusedError.ts";
import { getI18n } from "../../../shell/i18n/language.ts";
import { createLogger } from "../../../shell/logging/logger.ts";
import { useToastStore } from "../../../shell/toasts/toastStore.ts";

const log = createLogger("composer");

export interface OutgoingMessage {
  text: string;
  images: readonly ChatImageAttachment[];
  files: readonly ChatFileAttachment[];
  /** The folder for this turn alone. Without one, the turn works in the conversation's folder. */
  workspacePath?: string;
}

/** Keeps the message list at its end until the returned function is called. */
export type PinToBottom = () => () => void;

/**
 * After "completed" and "failed" the conversation shows the message, and also the error. After "busy" and "refused" the
 * conversation has not changed: the caller still has to keep the message.
 */
export type TurnOutcome = "completed" | "failed" | "busy" | "refused";

/**
 * Sends a message and waits for the end of its turn. Never fails; the user is told why a message is refused.
 * `onShown` is called once the message stands in the conversation.
 */
export async function runTurn(
  conversationId: string,
  { text, images, files, workspacePath }: OutgoingMessage,
  pinToBottom?: PinToBottom,
  onShown?: () => void,
): Promise<TurnOutcome> {
  const release = pinToBottom?.();
  let hasStarted = false;
  try {
    await runBackendChat(conversationId, text, {
      images: [...images],
      files: [...files],
      ...(workspacePath && { workspacePath }),
      onRunStarted() {
        hasStarted = true;
        onShown?.();
        release?.();
      },
    });
    return "completed";
  } catch (error) {
    if (hasStarted) return "failed";
    const reason = error instanceof RunRefusedError ? error.reason : undefined;
    if (reason === "busy") return "busy";
    if (reason !== "stopped") reportRefusal(error);
    return "refused";
  } finally {
    release?.();
  }
}

function reportRefusal(error: unknown): void {
  log.warn("A message was not sent", error);
  useToastStore.getState().addToast({
    type: "error",
    title: getI18n().chatExtras.composer.notSent,
    message: error instanceof Error ? error.message : String(error),
    duration: 8000,
  });
}
