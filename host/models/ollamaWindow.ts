import { positiveNumber } from "../../shared/looseValues.ts";

const PORT = "11434";

interface RunningModels {
  models: { model: string; context_length?: number }[];
}

/**
 * The context window that Ollama has loaded a model with; nothing for other servers, and before the model runs. Ollama
 * leaves out the beginning of whatever is longer, without a word.
 */
export async function ollamaWindow(
  baseUrl: string,
  modelId: string,
  fetch: typeof globalThis.fetch,
  signal: AbortSignal | undefined,
): Promise<number | undefined> {
  if (URL.parse(baseUrl)?.port !== PORT) return undefined;
  try {
    const answer = await fetch(new URL("/api/ps", baseUrl), { signal });
    const { models } = (await answer.json()) as RunningModels;
    const running = models.find(({ model }) => model === modelId || model === `${modelId}:latest`);
    return positiveNumber(running?.context_length);
  } catch {
    // Whatever is wrong with the server, the chat's own request tells the user.
    return undefined;
  }
}
