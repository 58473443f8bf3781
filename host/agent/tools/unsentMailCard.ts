import type { Reach } from "../../../runtime/loop/Reach.ts";
import type { ToolNoticeCard } from "../../../shared/conversation.ts";
import type { FailureReport } from "../../../shared/failures/Failure.ts";

/** For a call that has failed: whatever the agent says, the user reads below its answer what has not left. */
export function unsentMailCard(
  callId: string,
  { sends = [] }: Reach,
  reason?: FailureReport,
): ToolNoticeCard | undefined {
  const mails = sends.filter(({ isOfTask }) => !isOfTask);
  const named = mails.flatMap((mail) => mail.recipients).join("\n");
  // Also what is no proper address. A bare name gets one at the next try.
  const recipients = named.match(/[^\s<>,;]+@[^\s<>,;]+/g) ?? [];
  if (recipients.length === 0) return undefined;
  const subject = mails.map((mail) => mail.subject).join(" · ");
  const sentMail = { subject, recipients, rejected: [], state: "failed", ...(reason && { reason }) } as const;
  return { type: "sent-mail", id: callId, sentMail };
}
