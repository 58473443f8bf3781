import type {
  MessageCreateParamsStreaming,
  MessageDeltaUsage,
  RawMessageStreamEvent,
  Usage,
} from "@anthropic-ai/sdk/resources/messages";
import type { Message, Model, StreamOptions, ToolResultMessage, UserMessage } from "../types.ts";
import type { Answer } from "./Answer.ts";
import { conversationFor } from "./conversation.ts";
import { reportedFailure } from "./failures.ts";
import { MODEL_REQUEST_POLICY, type ModelCall, streamFunction } from "./streamFunction.ts";

/** The tokens that a model may think for. The API refuses less than 1024, and as much as the whole answer. */
const thinkingBudgets = { low: 2048, medium: 8192, high: 24_576 };
const LEAST_BUDGET = 1024;

type Block = Record<string, unknown>;

export const streamAnthropicMessages = streamFunction(async function* (call) {
  const { model, options, answer, fetch } = call;
  const { default: Anthropic } = await import("@anthropic-ai/sdk");
  const client = new Anthropic({
    ...MODEL_REQUEST_POLICY,
    apiKey: options.apiKey || "none",
    baseURL: model.baseUrl,
    fetch,
  });
  const body = messagesRequest(call);
  const stream = await client.messages.create(
    (options.adjustBody?.(body) ?? body) as unknown as MessageCreateParamsStreaming,
    { signal: options.signal },
  );

  const count = tokenCounter(answer);
  let tool: { id: string; name: string; text: string } | undefined;
  let signature = "";
  for await (const event of stream as AsyncIterable<RawMessageStreamEvent>) {
    if (event.type === "message_start") {
      answer.responseId = event.message.id;
      count(event.message.usage);
    } else if (event.type === "content_block_start") {
      const block = event.content_block;
      signature = "";
      if (block.type === "tool_use") tool = { id: block.id, name: block.name, text: "" };
    } else if (event.type === "content_block_delta") {
      const { delta } = event;
      if (delta.type === "text_delta") yield answer.text(delta.text);
      else if (delta.type === "thinking_delta") yield answer.thinking(delta.thinking);
      else if (delta.type === "signature_delta") signature += delta.signature;
      else if (delta.type === "input_json_delta" && tool) tool.text += delta.partial_json;
    } else if (event.type === "content_block_stop") {
      if (signature) answer.closeThinking(signature);
      if (tool) yield answer.toolCall(tool.id, tool.name, tool.text);
      tool = undefined;
      signature = "";
    } else if (event.type === "message_delta") {
      count(event.usage);
      const reason = event.delta.stop_reason;
      if (reason === "refusal") throw reportedFailure({ code: "content_refusal" });
      if (reason) answer.stopReason = reason === "max_tokens" ? "length" : "stop";
    }
  }
});

/**
 * The token counts come in two events, and the second one leaves out what has not changed. Each is recorded at once,
 * because an answer that breaks off must be paid for, too.
 */
function tokenCounter(answer: Answer): (news: Usage | MessageDeltaUsage) => void {
  const counts = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 };
  return (news) => {
    counts.input = news.input_tokens ?? counts.input;
    counts.output = news.output_tokens ?? counts.output;
    counts.cacheRead = news.cache_read_input_tokens ?? counts.cacheRead;
    counts.cacheWrite = news.cache_creation_input_tokens ?? counts.cacheWrite;
    answer.count(counts);
  };
}

function messagesRequest({ model, context, options }: ModelCall): Record<string, unknown> {
  const cache = cacheMark(model, options);
  const maxTokens = options.maxTokens ?? model.maxTokens;
  // There is no `temperature`, because this format no longer has it.
  const body: Record<string, unknown> = {
    model: model.id,
    messages: messageList(conversationFor(model, context.messages), cache),
    max_tokens: maxTokens,
    stream: true,
    ...thinkingMember(model, options, maxTokens),
  };
  if (context.systemPrompt) body.system = [{ type: "text", text: context.systemPrompt, ...cache }];
  if (context.tools?.length) {
    const tools = context.tools.map(
      ({ name, description, parameters }): Block => ({
        name,
        description,
        input_schema: parameters,
      }),
    );
    // Cache the tools, too: all chats begin with the same ones, and only then come instructions of their own.
    Object.assign(tools.at(-1) ?? {}, cache);
    body.tools = tools;
  }
  if (options.metadata?.user_id) body.metadata = { user_id: options.metadata.user_id };
  return body;
}

function thinkingMember(
  model: Model,
  { reasoningEffort }: StreamOptions,
  maxTokens: number,
): object | undefined {
  if (!model.reasoning || !reasoningEffort || maxTokens <= LEAST_BUDGET) return undefined;
  const budget_tokens = Math.max(
    LEAST_BUDGET,
    Math.min(thinkingBudgets[reasoningEffort], Math.floor(maxTokens / 2)),
  );
  return { thinking: { type: "enabled", budget_tokens } };
}

/**
 * Marks a block, so that the vendor caches the request up to there. By default the cache lasts five minutes. People
 * often take longer for their next message, and to cache everything again would cost more than a cache that lasts an
 * hour.
 */
function cacheMark({ compat = {} }: Model, { cacheRetention = "long" }: StreamOptions): Block {
  if (cacheRetention === "none") return {};
  const isLong = cacheRetention === "long" && compat.supportsLongCacheRetention !== false;
  return { cache_control: { type: "ephemeral", ...(isLong && { ttl: "1h" }) } };
}

function messageList(conversation: Message[], cache: Block): { role: string; content: Block[] }[] {
  const list: { role: string; content: Block[] }[] = [];
  for (const message of conversation) {
    const role = message.role === "assistant" ? "assistant" : "user";
    const last = list.at(-1);
    // The API wants all tool results for one answer in a single message.
    if (last?.role === role) last.content.push(...blocksOf(message));
    else list.push({ role, content: blocksOf(message) });
  }
  // The last two user messages are marked. The earlier one is where the previous request ended: the vendor looks for
  // cached text only 20 blocks back from a mark.
  for (const { content } of list.filter(({ role }) => role === "user").slice(-2))
    Object.assign(content.at(-1) ?? {}, cache);
  return list;
}

function blocksOf(message: Message): Block[] {
  if (message.role === "user") return contentBlocks(message.content);
  if (message.role === "toolResult") {
    const content = contentBlocks(message.content);
    const { toolCallId: tool_use_id, isError: is_error } = message;
    return [
      {
        type: "tool_result",
        tool_use_id,
        ...(content.length > 0 && { content }),
        ...(is_error && { is_error }),
      },
    ];
  }
  return message.content.flatMap((part): Block[] => {
    if (part.type === "text") return [{ type: "text", text: part.text }];
    if (part.type === "toolCall")
      return [{ type: "tool_use", id: part.id, name: part.name, input: part.arguments }];
    const { thinking, thinkingSignature: signature } = part;
    return signature ? [{ type: "thinking", thinking, signature }] : [];
  });
}

function contentBlocks(content: UserMessage["content"] | ToolResultMessage["content"]): Block[] {
  const parts = typeof content === "string" ? [{ type: "text" as const, text: content }] : content;
  return parts.flatMap((part): Block[] => {
    if (part.type === "text") return part.text.trim() ? [{ type: "text", text: part.text }] : [];
    return [{ type: "image", source: { type: "base64", media_type: part.mimeType, data: part.data } }];
  });
}
