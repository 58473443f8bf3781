import { getI18n } from "../../shell/i18n/language.ts";
import { useToastStore } from "../../shell/toasts/toastStore.ts";

/** One or two failures are no reason to disturb the user: a failed commit is soon repeated. */
const FAILURES_BEFORE_NOTICE = 3;

/**
 * Shows the user a message for as long as the host cannot store a conversation, for example because the disk is full.
 */
export class SavingNotice {
  #failures = 0;
  #toastId: string | undefined;

  failed({ message }: Error): void {
    this.#failures++;
    if (this.#failures !== FAILURES_BEFORE_NOTICE) return;
    const title = getI18n().chat.messagesWaitToBeSaved;
    this.#toastId = useToastStore.getState().addToast({ type: "error", title, message, duration: 0 });
  }

  /** Everything is stored, so the message disappears. */
  settled(): void {
    this.#failures = 0;
    if (this.#toastId !== undefined) useToastStore.getState().removeToast(this.#toastId);
    this.#toastId = undefined;
  }
}
