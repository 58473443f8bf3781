import { withoutOutreachInstructions } from "./leads/outreachKickoff.ts";
import { withoutTaskInstructions } from "./scheduledPrompt.ts";

/** What the chat shows of a user's message. In some, the program has put instructions to the agent before it. */
export function ownWords(message: string): string {
  return withoutOutreachInstructions(withoutTaskInstructions(message));
}
