import { withoutMarkers } from "./attachmentMarkers.ts";
import { splitCitations } from "./citations.ts";
import { withoutOutreachInstructions } from "./leads/outreachKickoff.ts";
import { withoutTaskInstructions } from "./scheduledPrompt.ts";

/** What the chat shows of a user's message. In some, the program has put instructions to the agent before it. */
export function ownWords(message: string): string {
  return withoutOutreachInstructions(withoutTaskInstructions(message));
}

/** For what others write. In a form that the chat hides, they could tell the agent something behind the user's back. */
export function inPlainSight(text: string): string {
  // The marker of an attachment counts wherever it stands, and shows no more than a file's name.
  const unmarked = withoutMarkers(text);
  const { text: shown } = splitCitations(ownWords(unmarked));
  // The other forms count at the beginning.
  return shown === unmarked ? unmarked : `“${unmarked}`;
}
