import type { ChatMessage } from "../../../shared/conversation.ts";
import { isRecord } from "../../../shared/isRecord.ts";
import { jsonIn } from "../../../shared/looseValues.ts";

const MESSAGE_START = '{"id":';
/** The characters that JSON may have outside of strings, apart from brackets and quotes. */
const STRUCTURE = /[\w\s:,.+-]/;

/** Finds the messages that are still complete in damaged JSON text. */
export function* wholeMessages(text: string): Generator<ChatMessage> {
  let start = text.indexOf(MESSAGE_START);
  while (start !== -1) {
    const end = endOfObject(text, start);
    const message = parsedMessage(text.slice(start, end));
    if (message) yield message;
    start = text.indexOf(MESSAGE_START, message ? end : start + 1);
  }
}

/** The message in this text, if it is one. Objects inside of a message may have an `id` too, but no `role`. */
function parsedMessage(text: string): ChatMessage | undefined {
  const value = jsonIn(text);
  return isRecord(value) && typeof value.id === "string" && typeof value.role === "string"
    ? (value as unknown as ChatMessage)
    : undefined;
}

/** The position after the object that starts at `start`, or after the first character that cannot be JSON. */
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
