import type { ModelApi, StreamFunction } from "../types.ts";
import { streamAnthropicMessages } from "./anthropicMessages.ts";
import { streamChatCompletions } from "./chatCompletions.ts";
import { streamCodexResponses, streamResponses } from "./responses.ts";

const streams: Record<ModelApi, StreamFunction> = {
  "openai-completions": streamChatCompletions,
  "openai-responses": streamResponses,
  "openai-codex-responses": streamCodexResponses,
  "anthropic-messages": streamAnthropicMessages,
};

/** Speaks to a model in the wire format of its definition. */
export const streamModel: StreamFunction = (model, context, options) =>
  streams[model.api](model, context, options);
