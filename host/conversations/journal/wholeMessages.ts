import type { ChatMessage } from "../../../shared/conversation.ts";
import { isRecord } from "../../../shared/isRecord.ts";
import { jsonIn } from "../../../shared/looseValues.ts";

const MESSAGE_START = '{"id":';
/** All that stands between the strings of JSON. */
const STRUCTURE = /[\w\s:,.+-]/;

/** The messages that can still be read in a text that is no JSON any more. */
export function* wholeMessages(text: string): Generator<ChatMessage> {
  let start = text.indexOf(MESSAGE_START);
  while (start !== -1) {
    const end = endOfObject(text, start);
    const message = parsedMessage(text.slice(start, end));
    if (message) yield message;
    start = text.indexOf(MESSAGE_START, message ? end : start + 1);
  }
}

/** Parts of a message have ids too, but no role. */
function parsedMessage(text: string): ChatMessage | undefined {
  const value = jsonIn(text);
  return isRecord(value) && typeof value.id === "string" && typeof value.role === "string"
    ? (value as unknown as ChatMessage)
    : undefined;
}

/** The place behind the object that begins here, or behind the first character that no JSON has there. */
function endOfObject(text: string, start: number): number {
  let depth = 0;
  let isInString = false;
  for (let place = start; place < text.length; place++) {
    const character = text[place] as string;
    if (character < " ") return place + 1;
    if (isInString) {
      if (character === "\\") place++;
      else if (character === '"') isInString = false;
    } else if (character === '"') isInString = true;
    else if (character === "{" || character === "[") depth++;
    else if (character === "}" || character === "]") {
      if (--depth === 0) return place + 1;
    } else if (!STRUCTURE.test(character)) return place + 1;
  }
  return text.length;
}
