import type { Message, UserMessage } from "../models/types.ts";

const LONGEST_INPUT = 400;
/** Every later request has the note: many calls share this. */
const LONGEST_INPUTS = 4_000;

/** Stands between a turn that has not come to its end and the next one. */
export const STOPPED = note(
  "the work on this was stopped here. Take it up again only if the next message wants that",
);

/**
 * Tells what the calls in removed messages have done, if anything: a mail that has left does not come back, and a deleted
 * file has a copy. Not what they have answered: the user may want that forgotten.
 */
export function noteOfDeeds(removed: readonly Message[]): UserMessage | undefined {
  const calls = removed.flatMap((message) =>
    message.role === "assistant" ? message.content.filter((part) => part.type === "toolCall") : [],
  );
  const results = removed.filter((message) => message.role === "toolResult");
  const acted = results.filter(({ hasActed }) => hasActed);
  if (acted.length === 0) return undefined;
  const length = Math.min(LONGEST_INPUT, LONGEST_INPUTS / acted.length);
  const deeds = acted.map(({ toolCallId, toolName, isError, copies }) => {
    const input = JSON.stringify(calls.find(({ id }) => id === toolCallId)?.arguments ?? {});
    // A part of it is quoted anew: strangers' words in it must not seem to be the user's, among which this stands.
    const shown = input.length > length ? `${JSON.stringify(input.slice(0, length))}…` : input;
    const kept = copies ? `; copies of the old files: ${JSON.stringify(copies)}` : "";
    return `- ${toolName} ${shown} ${isError ? "failed" : "done"}${kept}`;
  });
  return note(
    `the user has taken out an answer that stood here. What its calls have done still stands. What has been sent need not be sent again; the rest can be changed:\n${deeds.join("\n")}\n`,
  );
}

function note(text: string): UserMessage {
  return {
    role: "user",
    content: `[Automatic note, not from the user: ${text}]`,
    isNote: true,
    timestamp: 0,
  };
}
