import type { UnstoppedMail } from "../../shared/mail.ts";
import { getTexts } from "../shell/i18n/language.ts";
import { mailTexts } from "../shell/i18n/texts/mail.ts";
import { useToastStore } from "../shell/toasts/toastStore.ts";

/** Stays until the user closes it: he believes that he has stopped the mail. */
export function showUnstoppedMail({ recipients, subject }: UnstoppedMail): void {
  const { notStopped, separator } = getTexts(mailTexts).sentByAgent;
  useToastStore.getState().addToast({
    type: "warning",
    title: notStopped,
    message: `${subject} → ${recipients.join(separator)}`,
    duration: 0,
  });
}
