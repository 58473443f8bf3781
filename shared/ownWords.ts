import { withoutMarkers } from "./attachmentMarkers.ts";
import { splitCitations } from "./citations.ts";
import { withoutOutreachInstructions } from "./leads/outreachKickoff.ts";
import { withoutTaskInstructions } from "./scheduledPrompt.ts";

/**
 * A user's message as the chat shows it, without the instructions to the agent that the program has put before some of
 * them.
 */
export function ownWords(message: string): string {
  return withoutOutreachInstructions(withoutTaskInstructions(message));
}

/**
 * Changes a text that others have written so that the chat shows all of it. The chat hides the program's own
 * instructions: a stranger who imitates their form could tell the agent something that the user never sees.
 */
export function inPlainSight(text: string): string {
  // In place of an attachment's marker, the chat would show only a file name. So the markers are broken, and all of
  // their text is shown.
  const unmarked = withoutMarkers(text);
  const { text: shown } = splitCitations(ownWords(unmarked));
  // A quotation mark before the text is enough to make the chat show all of it: instructions and citations are hidden
  // only at the beginning of a message.
  return shown === unmarked ? unmarked : `“${unmarked}`;
}
