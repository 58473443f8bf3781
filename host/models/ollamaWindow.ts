import { resolveOpenAIBaseUrl } from "../../runtime/models/catalogue/builtinProviders.ts";
import { positiveNumber } from "../../shared/looseValues.ts";

const PORT = "11434";

interface RunningModels {
  models: { model: string; context_length?: number }[];
}

/**
 * The context window with which an Ollama server loads a model; undefined for other servers. The program has to know
 * it, because Ollama silently drops the beginning of whatever is longer.
 */
export async function ollamaWindow(
  baseUrl: string,
  modelId: string,
  fetch: typeof globalThis.fetch,
  signal: AbortSignal,
): Promise<number | undefined> {
  const address = URL.parse(resolveOpenAIBaseUrl(baseUrl));
  // Models whose name ends in "cloud" run on Ollama's own servers, and are never loaded on this computer.
  if (address?.port !== PORT || modelId.endsWith("cloud")) return undefined;
  const ask = async (path: string, request?: RequestInit) =>
    (await fetch(new URL(path, address), { ...request, signal })).json();
  try {
    // Without a prompt, this request only loads the model. It then has the same context window as for the chat's own
    // request, even if another program had it loaded with a smaller or larger one.
    await ask("/api/generate", { method: "POST", body: JSON.stringify({ model: modelId }) });
    const { models } = (await ask("/api/ps")) as RunningModels;
    const running = models.find(({ model }) => model === modelId || model === `${modelId}:latest`);
    return positiveNumber(running?.context_length);
  } catch {
    // No error here: whatever is wrong with the server, the chat's own request will tell the user.
    return undefined;
  }
}
