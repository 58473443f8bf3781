import type { ChatToolCall } from "../../shared/conversation.ts";
import { mailNotices } from "../../shared/mailNotices.ts";

/** Tools that only prepare the work. If no other tool call of a run has succeeded, the run has failed. */
const PREPARATIONS = ["conversation_title_set", "todo", "use_skill"];

/**
 * Whether a run has achieved nothing, whatever its answer claims: all of its mails have failed or, if there were none,
 * all of its tool calls.
 */
export function hasAchievedNothing(calls: readonly ChatToolCall[]): boolean {
  const mails = mailNotices(calls);
  if (mails.length > 0) return mails.every(({ sentMail }) => sentMail.state === "failed");
  const steps = calls.filter(({ name }) => !PREPARATIONS.includes(name));
  return steps.length > 0 && steps.every(({ isError }) => isError);
}
