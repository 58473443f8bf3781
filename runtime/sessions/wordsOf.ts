import type { Message } from "../models/types.ts";

/** What a message says, without its calls, thoughts and pictures. */
export function wordsOf({ content }: Message): string {
  if (typeof content === "string") return content;
  return content.flatMap((part) => (part.type === "text" ? part.text : [])).join("\n");
}
