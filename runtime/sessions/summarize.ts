import { EMPTY_USAGE, type Message, type Usage } from "../models/types.ts";
import { addUsage } from "./addUsage.ts";
import { shortened } from "./shortened.ts";
import { textTokens } from "./tokenCounts.ts";

/**
 * Longer texts are shortened to this many characters before they are summed up, since a summary only needs their gist.
 */
const LONGEST_PASSAGE = 4_000;

const INSTRUCTIONS = `You keep the memory of an assistant whose conversation has grown too long to read at once.
You get the summary so far, if there is one, and the part of the conversation that follows it. Write one new summary
that replaces both, so that the assistant can go on with the work from it alone. Keep:
- what the user asked for and decided, with wishes about form, language and limits, in their own words where they matter;
- what was done and found, with exact names, file paths, numbers, addresses and identifiers;
- what is under way, what is still open, and the next step;
- errors that came up and what helped.
Leave out greetings, repetition and everything that later steps made obsolete. Write in the language of the
conversation. Do not answer the conversation and do not address the user: write the summary only.`;

export type AskModel = (instructions: string, text: string) => Promise<{ text: string; usage: Usage }>;

/** Sums up messages, part by part where they don't fit into one request of `room` tokens. */
export async function summarize(
  ask: AskModel,
  messages: readonly Message[],
  earlierSummary: string | undefined,
  room: number,
): Promise<{ summary: string; usage: Usage }> {
  let summary = earlierSummary ?? "";
  let usage = EMPTY_USAGE;
  for (const part of partsOf(messages.map(transcriptOf), room)) {
    const text = `<summary>\n${summary}\n</summary>\n\n<conversation>\n${part}\n</conversation>`;
    const answer = await ask(INSTRUCTIONS, text);
    // Some models use up their whole answer for thoughts, and write no summary. The shortened text takes its place, so
    // that the conversation can go on.
    summary = answer.text.trim() || shortened(`${summary}\n${part}`, LONGEST_PASSAGE);
    usage = addUsage(usage, answer.usage);
  }
  return { summary, usage };
}

function partsOf(passages: string[], room: number): string[] {
  const parts: string[] = [];
  let size = Number.POSITIVE_INFINITY;
  for (const passage of passages) {
    const tokens = textTokens(passage);
    if (size + tokens > room) {
      parts.push("");
      size = 0;
    }
    parts[parts.length - 1] += `${passage}\n`;
    size += tokens;
  }
  return parts;
}

function transcriptOf(message: Message): string {
  if (message.role === "toolResult") {
    return `<result tool="${message.toolName}"${message.isError ? ' failed="true"' : ""}>${textOf(message)}</result>`;
  }
  return `<${message.role}>${textOf(message)}</${message.role}>`;
}

function textOf({ content }: Message): string {
  if (typeof content === "string") return shortened(content, LONGEST_PASSAGE);
  const pieces = content.map((part) => {
    if (part.type === "text") return shortened(part.text, LONGEST_PASSAGE);
    if (part.type === "image") return "[picture]";
    if (part.type === "thinking") return "";
    return `<call tool="${part.name}">${shortened(JSON.stringify(part.arguments), LONGEST_PASSAGE)}</call>`;
  });
  return pieces.filter(Boolean).join("\n");
}
