import type { Reach } from "../../../runtime/loop/Reach.ts";
import type { ToolNoticeCard } from "../../../shared/conversation.ts";
import type { FailureReport } from "../../../shared/failures/Failure.ts";

/**
 * A note for a failed tool call that should have sent mails. The user reads below the answer which mails were not sent,
 * whatever the agent says.
 */
export function unsentMailCard(
  callId: string,
  { sends = [] }: Reach,
  reason?: FailureReport,
): ToolNoticeCard | undefined {
  const mails = sends.filter(({ isOfTask }) => !isOfTask);
  const named = mails.flatMap((mail) => mail.recipients).join("\n");
  // The mail addresses among the recipients, even invalid ones. Plain names are left out, because the model will
  // replace them by addresses when it tries again.
  const recipients = named.match(/[^\s<>,;]+@[^\s<>,;]+/g) ?? [];
  if (recipients.length === 0) return undefined;
  const subject = mails.map((mail) => mail.subject).join(" · ");
  const sentMail = { subject, recipients, rejected: [], state: "failed", ...(reason && { reason }) } as const;
  return { type: "sent-mail", id: callId, sentMail };
}
