import type { ChatMessage } from "../../../shared/conversation.ts";
import { textOf } from "../../conversations/messages/loadedMessages.ts";

/** What the program adds for the model to the user's text begins with one of these headings. */
const INJECTED_SECTION_HEADERS = /## (客户互动自动记跟进|本轮时间|本轮已激活技能|本轮已点名专家)/;
const RUN_TAIL = /\n\s*(<current-todos>|## (本轮时间|本轮已激活技能|本轮已点名专家))/;
const STEERING_ECHO = "steer-";

/**
 * Only the user's questions and the answers. System messages are left out, and so is a second copy of the question that
 * began a run.
 */
export function compactTranscript(messages: readonly ChatMessage[]): ChatMessage[] {
  const questions = new Map<string, string>();
  return messages.filter((message) => {
    const { id, role, loopId, isSystem } = message;
    if (isSystem || role === "system") return false;
    if (role === "assistant" || !loopId) return true;
    const question = questions.get(loopId);
    if (question === undefined) questions.set(loopId, textOf(message).trim());
    const isEcho = id.startsWith(STEERING_ECHO) && withoutRunTail(textOf(message)) === question;
    return !isEcho;
  });
}

function withoutRunTail(text: string): string {
  const tail = text.search(RUN_TAIL);
  return (tail === -1 ? text : text.slice(0, tail)).trim();
}

/** Removes what the program has added for the model, so that only the user's own words remain. */
export function stripInjectedSections(text: string): string {
  const start = text.search(INJECTED_SECTION_HEADERS);
  return (start === -1 ? text : text.slice(0, start))
    .replace(/<current-todos>[\s\S]*?<\/current-todos>/g, "")
    .trim();
}
