import { positiveNumber } from "../../shared/looseValues.ts";
import type { RunProvider } from "../../shared/run.ts";

/** Its port, or a provider that is called after it. */
const OLLAMA = /ollama|:11434\b/i;

interface RunningModels {
  models: { model: string; context_length?: number }[];
}

/**
 * The context window that Ollama gives a model; nothing for other servers. It leaves out the beginning of whatever is
 * longer, without a word. It knows the size only of a model that runs, so it is told to load it.
 */
export async function ollamaWindow(
  { name = "", baseUrl }: Pick<RunProvider, "name" | "baseUrl">,
  modelId: string,
  fetch: typeof globalThis.fetch,
  signal: AbortSignal | undefined,
): Promise<number | undefined> {
  if (!OLLAMA.test(`${name} ${baseUrl}`)) return undefined;
  const addressOf = (path: string) => new URL(path, baseUrl);
  const windowNow = async () => {
    const { models } = (await (await fetch(addressOf("/api/ps"), { signal })).json()) as RunningModels;
    const running = models.find(({ model }) => model === modelId || model === `${modelId}:latest`);
    return positiveNumber(running?.context_length);
  };
  try {
    const known = await windowNow();
    if (known) return known;
    const body = JSON.stringify({ model: modelId, stream: false });
    await (await fetch(addressOf("/api/generate"), { method: "POST", body, signal })).text();
    return await windowNow();
  } catch {
    // Whatever is wrong with the server, the chat's own request tells the user.
    return undefined;
  }
}
