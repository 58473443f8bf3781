import { resolveOpenAIBaseUrl } from "../../runtime/models/catalogue/builtinProviders.ts";
import { positiveNumber } from "../../shared/looseValues.ts";

const PORT = "11434";

interface RunningModels {
  models: { model: string; context_length?: number }[];
}

/**
 * The context window that Ollama loads a model with; nothing for other servers. Ollama leaves out the beginning of whatever
 * is longer, without a word.
 */
export async function ollamaWindow(
  baseUrl: string,
  modelId: string,
  fetch: typeof globalThis.fetch,
  signal: AbortSignal,
): Promise<number | undefined> {
  const address = URL.parse(resolveOpenAIBaseUrl(baseUrl));
  // What runs in Ollama's cloud is never loaded here.
  if (address?.port !== PORT || modelId.endsWith("cloud")) return undefined;
  const ask = async (path: string, request?: RequestInit) =>
    (await fetch(new URL(path, address), { ...request, signal })).json();
  try {
    // Without a prompt it only loads the model, as the chat's own request would: also anew, where another program has had it
    // loaded with another window.
    await ask("/api/generate", { method: "POST", body: JSON.stringify({ model: modelId }) });
    const { models } = (await ask("/api/ps")) as RunningModels;
    const running = models.find(({ model }) => model === modelId || model === `${modelId}:latest`);
    return positiveNumber(running?.context_length);
  } catch {
    // Whatever is wrong with the server, the chat's own request tells the user.
    return undefined;
  }
}
