import type { ModelRegistry } from "../../runtime/models/ModelRegistry.ts";
import { createTavoProviderRuntime } from "../../runtime/models/providerRuntime.ts";
import { EMPTY_USAGE, type Message } from "../../runtime/models/types.ts";

export interface StatelessTextInput {
  baseUrl: string;
  /** The form in which the vendor wants requests. Undefined for that of chat completions. */
  apiFormat?: string | undefined;
  apiKey?: string | undefined;
  model: string;
  system?: string | undefined;
  messages: readonly { role: string; content: string }[];
  maxTokens?: number | undefined;
  temperature?: number;
  signal?: AbortSignal;
}

export interface StatelessText {
  text: string;
  /** The text breaks off, because the model has reached its length limit. */
  isCutOff: boolean;
}

/** One answer of a model, for callers that need a text and no conversation. Fails with an `LLMError`. */
export async function runtimeStatelessText(
  builtin: ModelRegistry,
  fetch: typeof globalThis.fetch,
  input: StatelessTextInput,
): Promise<StatelessText> {
  const { baseUrl, apiFormat = "openai-compatible", system, temperature, signal, maxTokens } = input;
  const { api, model, models, apiKey } = createTavoProviderRuntime(builtin, {
    providerName: "custom",
    baseUrl,
    apiKey: input.apiKey,
    apiFormat,
    model: input.model,
    reasoning: false,
    supportsVision: false,
    contextWindow: 1_000_000,
    maxTokens: maxTokens ?? 4096,
  });
  const timestamp = Date.now();
  const messages = input.messages.map(({ role, content }): Message => {
    if (role !== "assistant") return { role: "user", content, timestamp };
    return {
      role,
      content: [{ type: "text", text: content }],
      api,
      provider: model.provider,
      model: model.id,
      usage: EMPTY_USAGE,
      stopReason: "stop",
      timestamp,
    };
  });
  const context = { systemPrompt: system, messages };
  let text = "";
  let isCutOff = false;
  for await (const event of models.stream(model, context, {
    apiKey,
    fetch,
    signal,
    maxTokens,
    temperature,
    cacheRetention: "none",
  })) {
    if (event.type === "text_delta") text += event.delta;
    if (event.type === "error") throw event.error;
    if (event.type === "done") isCutOff = event.message.stopReason === "length";
  }
  return { text, isCutOff };
}
