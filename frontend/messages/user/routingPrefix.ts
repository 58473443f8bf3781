import type { ChatUserMessage } from "../../../shared/conversation.ts";

/** Puts the "/skill" or "@agent" of a message before the text that replaces it, so that the same one answers. */
export function reattachRoutingPrefix(
  text: string,
  { skill, delegateAgent }: Pick<ChatUserMessage, "skill" | "delegateAgent">,
): string {
  const prefix = delegateAgent ? `@${delegateAgent.name}` : skill && `/${skill.name}`;
  return prefix ? `${prefix} ${text.trim()}`.trimEnd() : text;
}
