import type { ChatCompletionCreateParamsStreaming } from "openai/resources/chat/completions";
import type { Model, StreamEvent, StreamOptions, Usage } from "../types.ts";
import { chatMessages, withCacheMarks } from "./chatMessages.ts";
import { reportedFailure } from "./failures.ts";
import { InlineThinking } from "./InlineThinking.ts";
import { openAiClient } from "./openAiClient.ts";
import { ReasoningDetails } from "./ReasoningDetails.ts";
import { type ModelCall, streamFunction } from "./streamFunction.ts";
import { type ToolCallPiece, ToolCallPieces } from "./ToolCallPieces.ts";

/** A piece of the stream, with what servers other than the format's vendor add to it. */
interface Chunk {
  id?: string;
  choices?: { delta?: Delta; finish_reason?: string | null; usage?: ChunkUsage }[];
  usage?: ChunkUsage | null;
  /** MiniMax reports failures in this member, with the HTTP status 200. */
  base_resp?: { status_code?: number; status_msg?: string };
}

interface Delta {
  content?: string | ContentPart[] | null;
  reasoning_content?: string | null;
  reasoning?: string | null;
  reasoning_details?: Record<string, unknown>[];
  tool_calls?: ToolCallPiece[];
}

type ContentPart = { type: "text"; text: string } | { type: "thinking"; thinking: { text?: string }[] };

interface ChunkUsage {
  prompt_tokens?: number;
  completion_tokens?: number;
  prompt_tokens_details?: { cached_tokens?: number; cache_write_tokens?: number } | null;
  prompt_cache_hit_tokens?: number;
}

/** Finish reasons that mean a failure, even if some text has arrived before. */
const failedEnds =
  /^(content_filter|function_call_filter|sensitive|insufficient_system_resource|(network_)?error)\b/;
/** Finish reasons that mean that a length limit has cut off the answer. */
const cutEnds = ["length", "max_tokens", "model_length", "model_context_window_exceeded"];

export const streamChatCompletions = streamFunction(async function* (call) {
  const { model, options, answer } = call;
  const client = await openAiClient(call);
  const body = chatRequest(call);
  const stream = await client.chat.completions.create(
    (options.adjustBody?.(body) ?? body) as unknown as ChatCompletionCreateParamsStreaming,
    { signal: options.signal },
  );

  const toolCalls = new ToolCallPieces();
  const details = new ReasoningDetails();
  const textReader = new InlineThinking(answer);
  for await (const chunk of stream as AsyncIterable<Chunk>) {
    if (chunk.base_resp?.status_code) throw reportedFailure(chunk.base_resp.status_msg);
    answer.responseId ??= chunk.id;
    const choice = chunk.choices?.[0];
    const usage = chunk.usage ?? choice?.usage;
    if (usage) answer.count(countsOf(usage));
    if (choice?.delta) yield* readDelta(choice.delta, call, details, textReader);
    for (const piece of choice?.delta?.tool_calls ?? []) toolCalls.add(piece);
    const end = choice?.finish_reason;
    if (!end) continue;
    if (failedEnds.test(end)) throw reportedFailure({ code: end });
    answer.stopReason = cutEnds.includes(end) ? "length" : "stop";
  }
  yield* textReader.finish();
  if (options.signal?.aborted || !(answer.stopReason || model.compat?.supportsFinishReason === false)) return;
  for (const { id, name, text, signature } of toolCalls.finished())
    yield answer.toolCall(id, name, text, signature);
});

function* readDelta(
  delta: Delta,
  { answer }: ModelCall,
  details: ReasoningDetails,
  textReader: InlineThinking,
): Iterable<StreamEvent> {
  const { content, reasoning_content, reasoning, reasoning_details } = delta;
  if (reasoning_content || reasoning) yield answer.thinking(reasoning_content || reasoning || "");
  // A server that sends the thoughts under this name wants them back under it.
  if (reasoning_content) answer.signThinking("reasoning_content");
  if (reasoning_details?.length) answer.signThinking(details.add(reasoning_details));
  if (typeof content === "string") {
    if (content) yield* textReader.read(content);
    return;
  }
  for (const part of content ?? []) {
    if (part.type === "text") yield answer.text(part.text);
    else yield answer.thinking(part.thinking.map(({ text = "" }) => text).join(""));
  }
}

function countsOf(usage: ChunkUsage): Pick<Usage, "input" | "output" | "cacheRead" | "cacheWrite"> {
  const { prompt_tokens = 0, completion_tokens = 0, prompt_tokens_details, prompt_cache_hit_tokens } = usage;
  const cacheRead = prompt_tokens_details?.cached_tokens ?? prompt_cache_hit_tokens ?? 0;
  const cacheWrite = prompt_tokens_details?.cache_write_tokens ?? 0;
  const input = prompt_tokens - cacheRead - cacheWrite;
  // Some relays leave the cached tokens out of `prompt_tokens`.
  return { input: input < 0 ? prompt_tokens : input, output: completion_tokens, cacheRead, cacheWrite };
}

function chatRequest({ model, context, options }: ModelCall): Record<string, unknown> {
  const { compat = {} } = model;
  const messages = chatMessages(model, context);
  const body: Record<string, unknown> = {
    model: model.id,
    messages: compat.marksCache && options.cacheRetention !== "none" ? withCacheMarks(messages) : messages,
    stream: true,
  };
  if (compat.supportsUsageInStreaming !== false) body.stream_options = { include_usage: true };
  if (options.maxTokens !== undefined) {
    body[compat.maxTokensField ?? "max_completion_tokens"] = options.maxTokens;
  }
  if (options.temperature !== undefined && compat.supportsTemperature !== false) {
    body.temperature = options.temperature;
  }
  if (context.tools?.length) {
    body.tools = context.tools.map(({ name, description, parameters }) => ({
      type: "function",
      function: { name, description, parameters },
    }));
  }
  return { ...body, ...reasoningMembers(model, options), ...cacheMembers(model, options) };
}

function reasoningMembers({ reasoning, compat = {} }: Model, { reasoningEffort }: StreamOptions): object {
  if (!reasoning || !reasoningEffort) return {};
  if (compat.thinkingFormat === "deepseek") return { thinking: { type: "enabled" } };
  if (compat.thinkingFormat === "qwen") return { enable_thinking: true };
  if (compat.thinkingFormat === "openrouter") return { reasoning: { effort: reasoningEffort } };
  return compat.supportsReasoningEffort === false ? {} : { reasoning_effort: reasoningEffort };
}

/** Settings for the vendor's prompt cache. Other servers may not know them, so they are left out there. */
export function cacheMembers({ compat = {} }: Model, { sessionId, cacheRetention }: StreamOptions): object {
  if (compat.supportsLongCacheRetention === false || cacheRetention === "none") return {};
  return {
    ...(sessionId && { prompt_cache_key: sessionId }),
    ...(cacheRetention === "long" && { prompt_cache_retention: "24h" }),
  };
}
