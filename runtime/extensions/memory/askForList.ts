import type { SessionView } from "../ExtensionApi.ts";

/** One call to the model, whose answer must be a JSON list. Fails with anything else. */
export type AskForList = (instructions: string, text: string, signal: AbortSignal) => Promise<unknown[]>;

/** Tells these calls from those of a conversation. */
export const MEMORY_KEEPER = "You keep the long-term memory of an assistant.";

export function listAsker(session: Pick<SessionView, "ask">, timeLimitMs: number): AskForList {
  return async (instructions, text, signal) => {
    const limited = AbortSignal.any([signal, AbortSignal.timeout(timeLimitMs)]);
    const answer = await session.ask(`${MEMORY_KEEPER}\n${instructions}`, text.toWellFormed(), limited);
    return listIn(answer.text);
  };
}

/** Models put words, thoughts or a code fence around it. */
function listIn(answer: string): unknown[] {
  const text = answer.split("</think>").at(-1) as string;
  try {
    const list: unknown = JSON.parse(text.slice(text.indexOf("["), text.lastIndexOf("]") + 1));
    if (Array.isArray(list)) return list;
  } catch {
    // The parser's message quotes the answer, which must not reach a log.
  }
  throw new Error("The answer is no JSON list");
}
