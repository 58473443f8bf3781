import type { ConversationHit } from "../../../runtime/extensions/memory/searchTools.ts";
import type { ChatMessage } from "../../../shared/conversation.ts";
import { originOf, rightsOf } from "../../../shared/runRights.ts";
import { textIn } from "../../agent/textIn.ts";
import { messageOf } from "../../api/ApiFailure.ts";
import type { Conversations } from "../../conversations/createConversations.ts";
import { answersBeside, undoneIn } from "../../conversations/undoneIn.ts";
import { log } from "../../log.ts";
import { collapseWhiteSpace } from "../common/text.ts";

/** While one journal is looked through, the disk fetches the others. */
const READ_AT_ONCE = 8;

const BEFORE_HIT = 80;
const EXCERPT_LENGTH = 320;
const REPLY_LENGTH = 160;
const MOST_FILES = 5;
/** Finds whoever stood before the digital human, since nobody can guess his words. */
const VISITOR = "visitor";

interface ConversationSearch {
  words: string[];
  limit: number;
  /** The conversation that asks. */
  except: string;
  signal: AbortSignal;
}

/** Reads the journals themselves and keeps no index, so what was deleted is never found. */
export async function searchConversations(
  { index, journal }: Pick<Conversations, "index" | "journal">,
  { words, limit, except, signal }: ConversationSearch,
): Promise<ConversationHit[]> {
  const others = Object.entries((await index.list()).entries)
    .filter(([id]) => id !== except)
    .sort(([, a], [, b]) => b.updatedAt - a.updatedAt);
  const patterns = words.map((word) => new RegExp(word.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&"), "iu"));
  const mayHoldAll = byteTest(words);
  const hitsIn = async (id: string, title: string) => {
    try {
      const messages = await journal.skim(id, mayHoldAll);
      return messages.flatMap((message) => hitIn(message, messages, title, patterns) ?? []);
    } catch (error) {
      log("Memory", `Conversation ${id} was not searched:`, messageOf(error));
      return [];
    }
  };
  let hits: ConversationHit[] = [];
  for (let start = 0; start < others.length; start += READ_AT_ONCE) {
    signal.throwIfAborted();
    const batch = others.slice(start, start + READ_AT_ONCE);
    const oldestHit = hits[limit - 1]?.timestamp ?? Number.NEGATIVE_INFINITY;
    if (batch.every(([, { updatedAt }]) => updatedAt < oldestHit)) break;
    const found = await Promise.all(batch.map(([id, { title }]) => hitsIn(id, title)));
    hits = [...hits, ...found.flat()].sort((a, b) => b.timestamp - a.timestamp).slice(0, limit);
  }
  return hits;
}

/** Whether stored JSON holds all of the words, in any letter case. It costs a fraction of decoding the text. */
function byteTest(words: string[]): (stored: Buffer) => boolean {
  const bytesOf = (text: string) =>
    Buffer.from(JSON.stringify(text).slice(1, -1)).toString("hex").replace(/../g, "\\x$&");
  const patterns = words.map((word) => {
    const characters = [...word].map((character) => {
      const forms = [...new Set([character, character.toLowerCase(), character.toUpperCase()])];
      return `(?:${forms.map(bytesOf).join("|")})`;
    });
    // Of those at the knowledge-base screen the journal says "asker".
    const others = word.toLowerCase() === VISITOR ? '|"asker"' : "";
    return new RegExp(characters.join("") + others);
  });
  return (stored) => {
    const bytes = stored.toString("latin1");
    return patterns.every((pattern) => pattern.test(bytes));
  };
}

function hitIn(
  message: ChatMessage,
  messages: readonly ChatMessage[],
  title: string,
  patterns: RegExp[],
): ConversationHit | undefined {
  const { role, timestamp, isSystem } = message;
  const text = textIn(message);
  const speaker = speakerOf(message);
  const place = placeOf(patterns, speaker === VISITOR ? `${speaker} ${text}` : text);
  if (place < 0 || isSystem || role === "system") return undefined;
  const run = answersBeside(message, messages);
  // A question's answer that is found too tells of the work by itself.
  const isTold = role === "user" && run.some((answer) => placeOf(patterns, textIn(answer)) >= 0);
  const answers = isTold ? [] : run;
  const reply = role === "user" && answers.map(textIn).findLast((said) => said.trim());
  const effects = answers.flatMap(({ toolCalls = [] }) =>
    toolCalls.flatMap(({ fileEffects = [] }) => fileEffects),
  );
  const made = [...new Set(effects.map(({ path }) => path))].slice(-MOST_FILES);
  // A visitor may have had prices changed in his copy of the price list.
  const asked = messages.slice(0, messages.indexOf(message) + 1).findLast((each) => each.role === "user");
  const isOwn = !asked || rightsOf(originOf(asked)).hearsMemory;
  const file = isOwn ? "File" : "File as a stranger wanted it, not the user's own";
  return {
    title,
    timestamp,
    speaker,
    excerpt: [
      excerptOf(text, Math.max(0, place - BEFORE_HIT), EXCERPT_LENGTH),
      ...(reply ? [`Answer: ${excerptOf(reply, 0, REPLY_LENGTH)}`] : []),
      ...undoneIn(answers, messages),
      ...made.map((path) => `${file}: ${path}`),
    ].join("\n"),
  };
}

function speakerOf(message: ChatMessage): ConversationHit["speaker"] {
  if (message.role !== "user") return "assistant";
  const origin = originOf(message);
  if (origin?.kind === "visitor" || origin?.kind === "asker") return VISITOR;
  return rightsOf(origin).speaksForUser ? "user" : "somebody else";
}

/** Where the first of the words stands, if the text holds all. */
function placeOf(patterns: RegExp[], text: string): number {
  const places = patterns.map((pattern) => text.search(pattern));
  return places.includes(-1) ? -1 : Math.min(...places);
}

function excerptOf(text: string, start: number, length: number): string {
  const end = start + length;
  const passage = collapseWhiteSpace(text.slice(start, end)).toWellFormed();
  return `${start > 0 ? "…" : ""}${passage}${end < text.length ? "…" : ""}`;
}
