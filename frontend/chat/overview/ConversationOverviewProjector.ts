import { splitCitations } from "../../../shared/citations.ts";
import type { ChatMessage } from "../../../shared/conversation.ts";
import { ownWords } from "../../../shared/ownWords.ts";
import { textOf } from "../../conversations/messages/loadedMessages.ts";
import { holdsSameItems } from "../../messages/group/useStableList.ts";
import { tablesAsLines } from "../../messages/markdown/tablesAsLines.ts";
import type { TurnMessages } from "../list/MessageGroupProjector.ts";

const PREVIEW_SCAN_LIMIT = 1200;
const PREVIEW_CHAR_LIMIT = 280;

/** What the rail beside the conversation needs to know of one turn. */
export interface ConversationOverviewItem {
  /** The id of the turn's first message, which also marks its row in the list. */
  id: string;
  kind: "prompt" | "response";
  prompt: string;
  response: string;
}

/**
 * Makes the items of the rail beside the conversation, one for each turn. A turn that has not changed keeps its item,
 * and an unchanged conversation its list, so that nothing is drawn again.
 */
export class ConversationOverviewProjector {
  readonly #built = new WeakMap<TurnMessages, { groups: TurnMessages[]; item: ConversationOverviewItem }>();
  #items: readonly ConversationOverviewItem[] = [];

  project(groups: readonly TurnMessages[]): readonly ConversationOverviewItem[] {
    const items = assembleTurns(groups).map((turn) => {
      const known = this.#built.get(turn[0]);
      if (known && holdsSameItems(known.groups, turn)) return known.item;
      const item = buildItem(turn.flat());
      this.#built.set(turn[0], { groups: turn, item });
      return item;
    });
    if (!holdsSameItems(items, this.#items)) this.#items = items;
    return this.#items;
  }
}

type Turn = [TurnMessages, ...TurnMessages[]];

const isPrompt = ({ role, isSystem }: ChatMessage) => role === "user" && !isSystem;
const isAnswer = ({ role, isSystem }: ChatMessage) => role === "assistant" && !isSystem;

/**
 * Joins groups of messages into turns. In old conversations, whose messages have no `loopId`, each message is a group:
 * a question takes the answers that follow it. Notices are left out.
 */
function assembleTurns(groups: readonly TurnMessages[]): Turn[] {
  const turns: Turn[] = [];
  let asked: Turn | undefined;
  for (const group of groups) {
    if (group.some(isPrompt)) {
      asked = [group];
      turns.push(asked);
    } else if (group.some(isAnswer)) {
      if (asked) asked.push(group);
      else turns.push([group]);
    }
  }
  return turns;
}

function buildItem(messages: ChatMessage[]): ConversationOverviewItem {
  const prompt = messages.find(isPrompt);
  const answer = messages.findLast((message) => isAnswer(message) && /\S/.test(textOf(message)));
  return {
    id: messages[0]?.id ?? "",
    kind: prompt ? "prompt" : "response",
    prompt: prompt ? toOverviewPreview(wordsOf(prompt)) : "",
    response: answer ? toOverviewPreview(textOf(answer)) : "",
  };
}

/** What the user has written in a message. If he has only cited mails or pages, their titles. */
function wordsOf(prompt: ChatMessage): string {
  const { text, citations } = splitCitations(ownWords(textOf(prompt)));
  return text.trim() ? text : citations.map(({ title }) => title).join("\n");
}

/** The beginning of a Markdown text as plain lines. */
export function toOverviewPreview(markdown: string): string {
  const text = tablesAsLines(markdown.slice(0, PREVIEW_SCAN_LIMIT).replace(/```[\s\S]*?(```|$)/g, " "))
    .replace(/!\[[^\]]*\]\([^)]*\)/g, " ")
    .replace(/\[([^\]]*)\]\([^)]*\)/g, "$1")
    .replace(/^ {0,3}#{1,6}\s+/gm, "")
    .replace(/\*\*|__|`/g, "")
    .split("\n")
    .map((line) =>
      line
        .trim()
        .replace(/^[-*+]\s+/, "• ")
        .replace(/\s+/g, " "),
    )
    .filter(Boolean)
    .join("\n");
  return text.length > PREVIEW_CHAR_LIMIT ? `${text.slice(0, PREVIEW_CHAR_LIMIT).trimEnd()}…` : text;
}
