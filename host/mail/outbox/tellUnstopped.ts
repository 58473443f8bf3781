import { UNSTOPPED_MAIL_EVENT, type UnstoppedMail } from "../../../shared/mail.ts";
import type { PublishEvent } from "../MailInboxMonitor.ts";

/** To be asked once a mail has left, or may have: what the agent says after a stop reaches nobody. */
export function tellUnstopped(publish: PublishEvent, signal: AbortSignal, mail: UnstoppedMail): void {
  if (signal.aborted) publish(UNSTOPPED_MAIL_EVENT, mail);
}
