import type { ChatMessage } from "../../../shared/conversation.ts";
import { textOf } from "../../conversations/messages/loadedMessages.ts";

/** What the system adds to the user's text for the model begins with one of these. */
const INJECTED_SECTION_HEADERS = /## (客户互动自动记跟进|本轮时间|本轮已激活技能|本轮已点名专家)/;
const RUN_TAIL = /\n\s*(<current-todos>|## (本轮时间|本轮已激活技能|本轮已点名专家))/;
const STEERING_ECHO = "steer-";

/** The dialogue alone, without the echoes of a turn's own question. */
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

/** The user's own words. */
export function stripInjectedSections(text: string): string {
  const start = text.search(INJECTED_SECTION_HEADERS);
  return (start === -1 ? text : text.slice(0, start))
    .replace(/<current-todos>[\s\S]*?<\/current-todos>/g, "")
    .trim();
}
