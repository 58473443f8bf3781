import type { ChatUserMessage } from "../../../shared/conversation.ts";

/** Puts the skill or agent that a message called back in front of a text that replaces it. */
export function reattachRoutingPrefix(
  text: string,
  { skill, delegateAgent }: Pick<ChatUserMessage, "skill" | "delegateAgent">,
): string {
  const prefix = delegateAgent ? `@${delegateAgent.name}` : skill && `/${skill.name}`;
  return prefix ? `${prefix} ${text.trim()}`.trimEnd() : text;
}
