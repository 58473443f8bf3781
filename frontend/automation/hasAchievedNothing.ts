import type { ChatToolCall } from "../../shared/conversation.ts";

/** They only prepare the work. */
const PREPARATIONS = ["conversation_title_set", "todo", "use_skill"];

/** Whether a run has worked in vain, whatever its answer says: no step has worked, or no mail has left that should. */
export function hasAchievedNothing(calls: readonly ChatToolCall[]): boolean {
  const steps = calls.filter(({ name }) => !PREPARATIONS.includes(name));
  const mails = steps.filter(({ noticeCard }) => noticeCard?.type === "sent-mail");
  const decisive = mails.length > 0 ? mails : steps;
  return decisive.length > 0 && decisive.every(({ isError }) => isError);
}
