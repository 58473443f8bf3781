import type { Message, UserMessage } from "../models/types.ts";

const LONGEST_INPUT = 400;
/**
 * How many characters a note to the model may give to the inputs of all tool calls together. The note stays in the
 * conversation, so every later request contains it.
 */
const LONGEST_INPUTS = 4_000;

/** Tells the model that the turn before the next message was interrupted. */
export const STOPPED = note(
  "the work on this was stopped here. Take it up again only if the next message wants that",
);

/**
 * A note that tells the model what the calls in removed messages have done, if anything: a mail that was sent stays
 * sent, and a deleted file has a copy. The results of the calls are left out, because the user may want them forgotten.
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
    // A shortened input is put in quotes. It may contain words of strangers, which must not look like the user's: the
    // note is a user message.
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
