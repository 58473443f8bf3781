import type { SessionView } from "../ExtensionApi.ts";

/** Asks the model once. Rejects if the answer is not a JSON list. */
export type AskForList = (instructions: string, text: string, signal: AbortSignal) => Promise<unknown[]>;

/** Begins every request about the memory, so that it can be told from the requests of a conversation. */
export const MEMORY_KEEPER = "You keep the long-term memory of an assistant.";

export function listAsker(session: Pick<SessionView, "ask">, timeLimitMs: number): AskForList {
  return async (instructions, text, signal) => {
    const limited = AbortSignal.any([signal, AbortSignal.timeout(timeLimitMs)]);
    const answer = await session.ask(`${MEMORY_KEEPER}\n${instructions}`, text.toWellFormed(), limited);
    return listIn(answer.text);
  };
}

/** Finds the JSON list in an answer. Models often put words, thoughts or a code fence around it. */
function listIn(answer: string): unknown[] {
  const text = answer.split("</think>").at(-1) as string;
  try {
    const list: unknown = JSON.parse(text.slice(text.indexOf("["), text.lastIndexOf("]") + 1));
    if (Array.isArray(list)) return list;
  } catch {
    // The parser's own error is dropped: it quotes the answer, which must not get into a log.
  }
  throw new Error("The answer is no JSON list");
}
