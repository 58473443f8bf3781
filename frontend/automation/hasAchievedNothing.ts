import type { ChatToolCall } from "../../shared/conversation.ts";
import { mailNotices } from "../../shared/mailNotices.ts";

/** Tools that only prepare the work: a task in which nothing else has worked has failed. */
const PREPARATIONS = ["conversation_title_set", "todo", "use_skill"];

/** Whether a run has worked in vain, whatever its answer says: no step has worked, or no mail has left that should. */
export function hasAchievedNothing(calls: readonly ChatToolCall[]): boolean {
  const mails = mailNotices(calls);
  if (mails.length > 0) return mails.every(({ sentMail }) => sentMail.state === "failed");
  const steps = calls.filter(({ name }) => !PREPARATIONS.includes(name));
  return steps.length > 0 && steps.every(({ isError }) => isError);
}
