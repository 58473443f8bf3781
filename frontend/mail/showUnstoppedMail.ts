import type { UnstoppedMail } from "../../shared/mail.ts";
import { getTexts } from "../shell/i18n/language.ts";
import { mailTexts } from "../shell/i18n/texts/mail.ts";
import { useToastStore } from "../shell/toasts/toastStore.ts";

/** Tells the user that a mail has left although he stopped the agent. The message stays until he closes it. */
export function showUnstoppedMail({ recipients, subject }: UnstoppedMail): void {
  const { notStopped, separator } = getTexts(mailTexts).sentByAgent;
  useToastStore.getState().addToast({
    type: "warning",
    title: notStopped,
    message: `${subject} → ${recipients.join(separator)}`,
    duration: 0,
  });
}
