import type {
  ResponseCreateParamsStreaming,
  ResponseStreamEvent,
  ResponseUsage,
} from "openai/resources/responses/responses";
import type { Message, Model, ModelContext, StreamEvent } from "../types.ts";
import { cacheMembers } from "./chatCompletions.ts";
import { chatGptAccountId } from "./chatGptAccount.ts";
import { conversationFor, textOf, withImagesAfterResults } from "./conversation.ts";
import { reportedFailure } from "./failures.ts";
import { openAiClient } from "./openAiClient.ts";
import { type ModelCall, streamFunction } from "./streamFunction.ts";

/** The API refuses a smaller limit for the answer. */
const LEAST_OUTPUT_LIMIT = 16;

export const streamResponses = streamFunction((call) => readResponses(call, responsesRequest(call)));

/** The Responses API as the ChatGPT subscription offers it: with fewer settings, and with the account's id. */
export const streamCodexResponses = streamFunction((call) => {
  const { systemPrompt = "You are a helpful assistant.", ...context } = call.context;
  const { max_output_tokens, ...body } = responsesRequest({ ...call, context });
  const { reasoningEffort, apiKey = "", sessionId } = call.options;
  return readResponses(
    call,
    { ...body, instructions: systemPrompt, reasoning: { effort: reasoningEffort, summary: "auto" } },
    {
      place: "/codex",
      headers: {
        "chatgpt-account-id": chatGptAccountId(apiKey),
        originator: "tavoagent",
        ...(sessionId && { session_id: sessionId }),
      },
    },
  );
});

async function* readResponses(
  call: ModelCall,
  body: Record<string, unknown>,
  server?: Parameters<typeof openAiClient>[1],
): AsyncIterable<StreamEvent> {
  const { options, answer } = call;
  const client = await openAiClient(call, server);
  const stream = await client.responses.create(
    (options.adjustBody?.(body) ?? body) as unknown as ResponseCreateParamsStreaming,
    { signal: options.signal },
  );
  for await (const event of stream as AsyncIterable<ResponseStreamEvent>) yield* readEvent(event, answer);
}

function* readEvent(event: ResponseStreamEvent, answer: ModelCall["answer"]): Iterable<StreamEvent> {
  switch (event.type) {
    case "response.output_text.delta":
    case "response.refusal.delta":
      yield answer.text(event.delta);
      break;
    case "response.reasoning_summary_text.delta":
    case "response.reasoning_text.delta":
      yield answer.thinking(event.delta);
      break;
    case "response.reasoning_summary_part.added":
      if (event.summary_index > 0) yield answer.thinking("\n\n");
      break;
    case "response.output_item.done":
      if (event.item.type === "reasoning") answer.closeThinking(JSON.stringify(event.item));
      if (event.item.type === "function_call") {
        yield answer.toolCall(event.item.call_id, event.item.name, event.item.arguments);
      }
      break;
    case "response.completed":
    case "response.incomplete": {
      const { id, usage, incomplete_details } = event.response;
      answer.responseId = id;
      if (usage) answer.count(countsOf(usage));
      if (incomplete_details?.reason === "content_filter") throw reportedFailure({ code: "content_filter" });
      answer.stopReason = event.type === "response.completed" ? "stop" : "length";
      break;
    }
    case "response.failed":
      throw reportedFailure(event.response.error);
    case "error":
      throw reportedFailure(event);
  }
}

function countsOf({ input_tokens, output_tokens, input_tokens_details }: ResponseUsage) {
  const cacheRead = input_tokens_details?.cached_tokens ?? 0;
  return { input: input_tokens - cacheRead, output: output_tokens, cacheRead, cacheWrite: 0 };
}

function responsesRequest({ model, context, options }: ModelCall): Record<string, unknown> {
  const { compat = {} } = model;
  const { maxTokens, temperature, reasoningEffort, metadata } = options;
  const body: Record<string, unknown> = { model: model.id, input: inputItems(model, context), stream: true };
  if (compat.supportsStore !== false) body.store = false;
  // The vendor stores no answers for us, so the encrypted reasoning has to go back with the next request.
  if (model.reasoning) body.include = ["reasoning.encrypted_content"];
  if (maxTokens !== undefined) {
    body.max_output_tokens = Math.max(maxTokens, LEAST_OUTPUT_LIMIT);
  }
  if (temperature !== undefined && compat.supportsTemperature !== false) body.temperature = temperature;
  if (model.reasoning && reasoningEffort) body.reasoning = { effort: reasoningEffort, summary: "auto" };
  if (metadata) body.metadata = metadata;
  if (context.tools?.length) {
    body.tools = context.tools.map(({ name, description, parameters }) => ({
      type: "function",
      name,
      description,
      parameters,
      // By default the vendor treats schemas as strict, and would refuse most of them.
      ...(compat.supportsStrictMode !== false && { strict: false }),
    }));
  }
  return { ...body, ...cacheMembers(model, options) };
}

function inputItems(model: Model, { systemPrompt, messages }: ModelContext): object[] {
  const role = model.compat?.supportsDeveloperRole === false ? "system" : "developer";
  const conversation = withImagesAfterResults(conversationFor(model, messages));
  return [...(systemPrompt ? [{ role, content: systemPrompt }] : []), ...conversation.flatMap(itemsOf)];
}

function itemsOf(message: Message): object[] {
  if (message.role === "toolResult") {
    return [{ type: "function_call_output", call_id: message.toolCallId, output: textOf(message.content) }];
  }
  if (message.role === "user") {
    const { content } = message;
    if (typeof content === "string") return [{ role: "user", content }];
    const parts = content.map((part) =>
      part.type === "text"
        ? { type: "input_text", text: part.text }
        : { type: "input_image", detail: "auto", image_url: `data:${part.mimeType};base64,${part.data}` },
    );
    return [{ role: "user", content: parts }];
  }
  return message.content.flatMap((part): object[] => {
    if (part.type === "text") return [{ role: "assistant", content: part.text }];
    if (part.type === "thinking") return reasoningItem(part.thinkingSignature);
    const { id, name, arguments: input } = part;
    return [{ type: "function_call", call_id: id, name, arguments: JSON.stringify(input) }];
  });
}

/**
 * The reasoning item for the next request. Without its encrypted content, the vendor would look for it among stored
 * answers, where it is not.
 */
function reasoningItem(signature = ""): object[] {
  if (!signature.startsWith("{")) return [];
  const item = JSON.parse(signature);
  return item.encrypted_content ? [item] : [];
}
