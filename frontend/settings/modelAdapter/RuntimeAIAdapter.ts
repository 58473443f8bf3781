/*
 * Sends a chat to one provider's model and reports the answer through a callback. `chat` resolves
 * the provider and options to a runtime, converts the history for that model, and then takes one
 * of two ways: a direct stream from the page, or a request to the host. Both ways yield the same
 * kind of stream events, so one loop translates them and one `catch` shapes the errors. The
 * registry of built-in models is shared by all adapters; the rest belongs to a single call.
 */
import { ModelRegistry } from "../../../runtime/models/ModelRegistry.ts";
import { createTavoProviderRuntime, type ProviderRuntime } from "../../../runtime/models/providerRuntime.ts";
import { cancelled, thrownFailure } from "../../../runtime/models/streaming/failures.ts";
import {
  type CredentialStore,
  EMPTY_USAGE,
  LLMError,
  type Message,
  type ModelApi,
  type ReasoningEffort,
  type StreamEvent,
  type StreamOptions,
  type ToolDefinition,
} from "../../../runtime/models/types.ts";
import { callModel } from "../../../shared/api/models.ts";
import type { AnswerOf } from "../../../shared/api/route.ts";
import type { ChatMessage } from "../../../shared/conversation.ts";
import type { ProviderConfig } from "../../../shared/providers.ts";
import { fetchEnvelope, refusalOf } from "../../shell/api/localApi.ts";
import { getDesktopFetch } from "../../shell/api/proxyFetch.ts";
import { type ChatEvent, chatEvents } from "./chatEvents.ts";
import { historyToRuntimeMessages } from "./runtimeMessages.ts";

/**
 * These options reach the runtime under the same names, so their types are taken from there.
 */
type CallOptions = Pick<
  StreamOptions,
  "maxTokens" | "temperature" | "signal" | "metadata" | "sessionId" | "cacheRetention"
>;

export interface ChatOptions extends CallOptions {
  model: string;
  apiKey?: string;
  baseUrl?: string;
  systemPrompt?: string;
  /**
   * Zero is sent too; only `undefined` leaves it out.
   */
  topP?: number;
  /**
   * Sent to the chat completions API alone. Other APIs get the request without them.
   */
  stopSequences?: string[];
  tools?: ToolDefinition[];
  /**
   * Has no effect unless `tools` has at least one entry.
   */
  toolChoice?: "auto" | "none" | "required" | { name: string };
  enableThinking?: boolean;
  reasoningEffort?: ReasoningEffort;
  /**
   * The number itself is not sent. Any value other than 0 asks for medium effort if
   * `reasoningEffort` is absent.
   */
  thinkingBudget?: number;
  /**
   * Absent counts as no.
   */
  supportsVision?: boolean;
}

/** Milliseconds until an answer must have begun. */
const CONNECTION_TIMEOUT_MS = 60_000;

/** Empty: the page has keys only from the provider records, and the tokens of sign-ins stay on the host. */
const noCredentials: CredentialStore = {
  read: async () => undefined,
  list: async () => [],
  modify: async () => undefined,
  delete: async () => {},
};

/**
 * Created by the first call and then kept for the life of the page.
 */
let builtinModels: ModelRegistry | undefined;

/** Calls the models of one provider from the page, without the agent. */
export class RuntimeAIAdapter {
  readonly #provider: Pick<ProviderConfig, "id" | "name" | "apiFormat">;

  constructor(provider: Pick<ProviderConfig, "id" | "name" | "apiFormat">) {
    this.#provider = provider;
  }

  /** Completes after the "done" event, or fails with an `LLMError`. */
  async chat(
    messages: readonly ChatMessage[],
    options: ChatOptions,
    onEvent: (event: ChatEvent) => void,
  ): Promise<void> {
    // Building the runtime and converting the history are inside the `try` as well, so their
    // errors take the same form as those of the stream.
    try {
      const runtime = this.#runtimeFor(options);
      // Asks the resolved model, not `supportsVision`, which is just one input to that resolution.
      const seesImages = runtime.model.input.includes("image");
      const history = historyToRuntimeMessages(messages, runtime.model, seesImages);
      // A key in the options makes even this provider go the direct way.
      const needsHost = runtime.builtinProviderId === "openai-codex" && !runtime.apiKey;
      const stream = needsHost
        ? answerOfHost(runtime, history, options)
        : await openStream(runtime, history, options);
      // An error event makes `chatEvents` throw, which ends the loop and leads to the `catch`.
      for await (const event of stream) chatEvents(event).forEach(onEvent);
    } catch (error) {
      // Once the caller's signal is aborted, whatever error surfaces is reported as a
      // cancellation. The adapter's own time limit does not touch that signal and so counts as a
      // failure.
      throw options.signal?.aborted ? cancelled() : thrownFailure(error);
    }
  }

  #runtimeFor(options: ChatOptions): ProviderRuntime {
    // The default of 8192 goes into the description of the model. `openStream` passes `maxTokens`
    // on as the caller gave it.
    const { model, apiKey, baseUrl = "", maxTokens = 8192, supportsVision } = options;
    const { id, name, apiFormat } = this.#provider;
    builtinModels ??= ModelRegistry.builtin(noCredentials);
    return createTavoProviderRuntime(builtinModels, {
      providerId: id,
      providerName: name,
      apiFormat,
      baseUrl,
      apiKey,
      model,
      reasoning: effortOf(options) !== undefined,
      supportsVision: supportsVision === true,
      contextWindow: 1_000_000,
      maxTokens,
    });
  }
}

/**
 * An explicit effort wins. The model description and the request both use this function, so they
 * agree on whether the model reasons.
 */
function effortOf({
  enableThinking,
  reasoningEffort,
  thinkingBudget,
}: ChatOptions): ReasoningEffort | undefined {
  return reasoningEffort ?? (enableThinking || thinkingBudget ? "medium" : undefined);
}

async function openStream(
  { models, model, apiKey }: ProviderRuntime,
  messages: Message[],
  options: ChatOptions,
): Promise<AsyncIterable<StreamEvent>> {
  const { maxTokens, temperature, signal, metadata, sessionId, cacheRetention = "short" } = options;
  const { systemPrompt, tools } = options;
  return models.stream(
    model,
    { systemPrompt, messages, tools },
    {
      apiKey,
      fetch: await getDesktopFetch(CONNECTION_TIMEOUT_MS),
      signal,
      maxTokens,
      temperature,
      metadata,
      sessionId,
      cacheRetention,
      reasoningEffort: effortOf(options),
      // The extra members are spread last and replace members of the same name in the runtime's
      // body.
      adjustBody: (body) => ({ ...body, ...extraMembers(model.api, options) }),
    },
  );
}

/**
 * Conditions that fail spread to nothing. With `topP` 0.5 and the stop sequence "END", chat
 * completions get `top_p` and `stop`, the other APIs just `top_p`.
 */
function extraMembers(api: ModelApi, { topP, stopSequences, tools, toolChoice }: ChatOptions): object {
  return {
    ...(topP !== undefined && { top_p: topP }),
    ...(stopSequences?.length && api === "openai-completions" && { stop: stopSequences }),
    ...(toolChoice && tools?.length && { tool_choice: toolChoiceFor(api, toolChoice) }),
  };
}

/**
 * Anthropic takes an object in each case and says "any" for "required". The others take the plain
 * words; for a named tool, chat completions nest the name in `function`, while the rest expect it
 * beside `type`.
 */
function toolChoiceFor(api: ModelApi, choice: NonNullable<ChatOptions["toolChoice"]>): unknown {
  if (api === "anthropic-messages") {
    if (typeof choice === "object") return { type: "tool", name: choice.name };
    return { type: choice === "required" ? "any" : choice };
  }
  if (typeof choice === "string") return choice;
  return api === "openai-completions"
    ? { type: "function", function: { name: choice.name } }
    : { type: "function", name: choice.name };
}

/**
 * Has the host call a model of the ChatGPT subscription, whose tokens never reach the page. The answer arrives as one
 * piece, not as a stream.
 */
async function* answerOfHost(
  { model }: ProviderRuntime,
  history: Message[],
  { systemPrompt: system, maxTokens, signal }: ChatOptions,
): AsyncIterable<StreamEvent> {
  // Tool results are left out and the other messages shrink to their text, so tool calls and
  // images do not reach the host.
  const messages = history.flatMap((message) =>
    message.role === "toolResult" ? [] : [{ role: message.role, content: textOf(message.content) }],
  );
  // The request ends with whichever comes first, the caller's signal or this limit.
  const limit = AbortSignal.timeout(CONNECTION_TIMEOUT_MS);
  const envelope = await fetchEnvelope<AnswerOf<typeof callModel>>(
    callModel.method,
    callModel.path,
    { provider: { baseUrl: model.baseUrl }, model: model.id, system, messages, maxTokens },
    { signal: signal ? AbortSignal.any([signal, limit]) : limit },
    "models",
  );
  if (!envelope.success) {
    const { message, failure } = refusalOf(envelope.error);
    throw new LLMError(message, { code: "unknown", failure });
  }
  const { text, isCutOff } = envelope.data;
  // One delta with the whole text and a "done" event imitate a stream, so `chat` needs no special
  // case.
  yield { type: "text_delta", delta: text };
  const { api, provider: providerId, id } = model;
  yield {
    type: "done",
    message: {
      role: "assistant",
      content: [{ type: "text", text }],
      api,
      provider: providerId,
      model: id,
      usage: EMPTY_USAGE,
      stopReason: isCutOff ? "length" : "stop",
      timestamp: Date.now(),
    },
  };
}

/**
 * Parts other than text add nothing, and the texts are joined without a separator.
 */
function textOf(content: Message["content"]): string {
  if (typeof content === "string") return content;
  return content.map((part) => (part.type === "text" ? part.text : "")).join("");
}
