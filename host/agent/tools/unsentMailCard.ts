import type { Reach } from "../../../runtime/loop/Reach.ts";
import type { ToolNoticeCard } from "../../../shared/conversation.ts";

/** For a call that has failed: whatever the agent says, the user reads below its answer what has not left. */
export function unsentMailCard(
  callId: string,
  { sends = [], isServed, posts }: Reach,
): ToolNoticeCard | undefined {
  const mails = sends.filter(({ isOfTask }) => !isOfTask);
  const recipients = mails.flatMap((mail) => mail.recipients);
  if (recipients.length === 0 && !posts) return undefined;
  const subject = posts?.text ?? mails.map((mail) => mail.subject).join(" · ");
  const sentMail = {
    subject,
    recipients,
    rejected: [],
    state: isServed?.() ? "served" : "failed",
    isChatMessage: Boolean(posts),
  } as const;
  return { type: "sent-mail", id: callId, sentMail };
}
