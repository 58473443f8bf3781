import type { Message, UserMessage } from "../models/types.ts";
import { shortened } from "./shortened.ts";
import { wordsOf } from "./wordsOf.ts";

const LONGEST_INPUT = 400;
/** The paths of copies stand at the beginning or the end of a result. */
const LONGEST_RESULT = 1_000;

/** Stands between a turn that has not come to its end and the next one. */
export const STOPPED = note(
  "the work on this was stopped here. Take it up again only if the next message wants that",
);

/**
 * Tells what the calls in removed messages have done, if anything: a mail that has left does not come back, and only the
 * result of a deletion says where the file's copy lies.
 */
export function noteOfDeeds(removed: readonly Message[]): UserMessage | undefined {
  const calls = removed.flatMap((message) =>
    message.role === "assistant" ? message.content.filter((part) => part.type === "toolCall") : [],
  );
  const deeds = removed.flatMap((message) => {
    if (message.role !== "toolResult" || !message.hasActed) return [];
    const call = calls.find(({ id }) => id === message.toolCallId);
    const input = shortened(JSON.stringify(call?.arguments ?? {}), LONGEST_INPUT);
    // In quotes, since a command may show what strangers have written: here it stands among the user's words.
    const result = JSON.stringify(shortened(wordsOf(message), LONGEST_RESULT));
    return `- ${message.toolName} ${input} ${message.isError ? "failed" : "answered"} ${result}`;
  });
  if (deeds.length === 0) return undefined;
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
