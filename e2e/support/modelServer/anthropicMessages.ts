/*
 * Checks requests and writes streamed answers in the Messages format of Claude's vendor. `check`
 * throws a Refusal for a body that breaks a rule, and ModelServer turns that into status 400 with
 * `errorBody`. `speak` sends `message_start` at once and returns a speaker whose methods share one
 * open content block and its index; text or thinking goes on in a block of its own kind and
 * otherwise begins the next. `finish` has to come last, as it closes the block still open and ends
 * the message.
 */
import {
  checkResults,
  checkToolName,
  type Json,
  listOf,
  names,
  Refusal,
  refuseUnknown,
  type TokenCounts,
  type WireFormat,
} from "./script.ts";

const members = names(
  `model messages max_tokens system stream stop_sequences tools tool_choice thinking output_config metadata
   service_tier cache_control`,
);
/**
 * The members that a content block may have, by its `type`. `blocksOf` refuses a type without an
 * entry.
 */
const blockMembers: Record<string, ReadonlySet<string>> = {
  text: names("type text cache_control citations"),
  image: names("type source cache_control"),
  thinking: names("type thinking signature"),
  redacted_thinking: names("type data"),
  tool_use: names("type id name input cache_control"),
  tool_result: names("type tool_use_id content is_error cache_control"),
};

export const anthropicMessages: WireFormat = {
  api: "anthropic-messages",
  path: "/v1/messages",

  check(body, _path, headers) {
    if (!headers["anthropic-version"]) throw new Refusal("anthropic-version: header is required");
    refuseUnknown(body, members, "");
    const limit = Number(body.max_tokens);
    // The negated form also refuses a missing limit: Number(undefined) is NaN, and no comparison
    // with NaN holds. With tools the least is 2, without them 1.
    if (!(limit >= (body.tools ? 2 : 1))) throw new Refusal("max_tokens: too small");
    const thinking = body.thinking as Json | undefined;
    if (thinking?.type === "enabled") {
      const budget = Number(thinking.budget_tokens);
      // The budget must stay below `max_tokens`: with a limit of 2048, 2047 passes and 2048 is
      // refused.
      if (!(budget >= 1024 && budget < limit)) throw new Refusal("thinking.budget_tokens: out of range");
    }
    if (body.tools !== undefined) {
      for (const tool of listOf(body.tools, "tools")) {
        refuseUnknown(tool, names("name description input_schema cache_control strict type"), "tools.");
        checkToolName(tool.name);
      }
    }
    checkMessages(listOf(body.messages, "messages"));
  },

  errorBody(status, message) {
    const types: Record<number, string> = { 401: "authentication_error", 429: "rate_limit_error" };
    // For a status outside the table the class decides: 404 gives invalid_request_error, 503 gives
    // api_error.
    const type = types[status] ?? (status < 500 ? "invalid_request_error" : "api_error");
    return { type: "error", error: { type, message } };
  },

  speak(body, send) {
    let index = -1;
    let open: "text" | "thinking" | "tool_use" | undefined;
    let usesTools = false;
    const close = () => {
      // `blocksOf` refuses thinking that comes back without a signature, so the block gets one
      // before it stops.
      if (open === "thinking") delta({ type: "signature_delta", signature: `signature-${index}` });
      if (open) send({ type: "content_block_stop", index });
      open = undefined;
    };
    const begin = (type: "text" | "thinking" | "tool_use", rest: Json) => {
      // Must run before `index++`, so that the stop event bears the index of the old block.
      // Thinking and then text gives start 0, signature-0, stop 0, start 1.
      close();
      open = type;
      index++;
      send({ type: "content_block_start", index, content_block: { type, ...rest } });
    };
    const delta = (content: Json) => send({ type: "content_block_delta", index, delta: content });

    send({
      type: "message_start",
      message: {
        id: "msg_1",
        type: "message",
        role: "assistant",
        model: body.model,
        content: [],
        stop_reason: null,
        stop_sequence: null,
        usage: { input_tokens: 7, output_tokens: 1 },
      },
    });
    return {
      text(text) {
        if (open !== "text") begin("text", { text: "" });
        delta({ type: "text_delta", text });
      },
      thinking(thinking) {
        if (open !== "thinking") begin("thinking", { thinking: "", signature: "" });
        delta({ type: "thinking_delta", thinking });
      },
      toolCall(id, name) {
        usesTools = true;
        // Begins a block even if a tool_use is open, so that two calls in a row stay apart.
        begin("tool_use", { id, name, input: {} });
      },
      toolArguments: (partial_json) => delta({ type: "input_json_delta", partial_json }),
      failure: (message) => send({ type: "error", error: { type: "overloaded_error", message } }),
      finish(reason, usage) {
        close();
        const stopped = usesTools ? "tool_use" : "end_turn";
        // The length limit wins over tool use: an answer with a call that ends for "length" still
        // reports max_tokens.
        const stop_reason = reason === "length" ? "max_tokens" : stopped;
        send({ type: "message_delta", delta: { stop_reason, stop_sequence: null }, usage: counts(usage) });
        send({ type: "message_stop" });
      },
    };
  },
};

function counts({ input, output, cacheRead = 0, cacheWrite = 0 }: TokenCounts): Json {
  return {
    input_tokens: input,
    output_tokens: output,
    cache_read_input_tokens: cacheRead,
    cache_creation_input_tokens: cacheWrite,
  };
}

function checkMessages(messages: Json[]): void {
  if (messages[0]?.role !== "user") throw new Refusal("messages: the first message must be the user's");
  const blocks = messages.map((message, position) => {
    refuseUnknown(message, names("role content"), `messages.${position}.`);
    return blocksOf(message.content, position);
  });
  blocks.forEach((content, position) => {
    const ids = (list: Json[] | undefined, type: string, id: string) =>
      (list ?? []).filter((block) => block.type === type).map((block) => block[id]);
    const previous = position > 0 ? blocks[position - 1] : undefined;
    if (messages[position]?.role === "user") {
      // Results answer the calls of the message directly before. For the first message, or after
      // one without calls, the list of calls is empty.
      checkResults(ids(previous, "tool_use", "id"), ids(content, "tool_result", "tool_use_id"));
      const firstOther = content.findIndex((block) => block.type !== "tool_result");
      // Looks for a result behind the first other block: tool_result, text, tool_result is
      // refused, tool_result, tool_result, text passes.
      if (firstOther >= 0 && content.slice(firstOther).some((block) => block.type === "tool_result")) {
        throw new Refusal("tool_result blocks must come first in their message");
      }
    } else if (position === blocks.length - 1) checkResults(ids(content, "tool_use", "id"), []);
  });
}

function blocksOf(content: unknown, position: number): Json[] {
  if (typeof content === "string") {
    if (!content) throw new Refusal(`messages.${position}: content must not be empty`);
    // A plain text takes the form of a single block, so that `checkMessages` can treat both forms
    // alike.
    return [{ type: "text", text: content }];
  }
  const blocks = listOf(content, `messages.${position}.content`);
  for (const block of blocks) {
    const known = blockMembers[String(block.type)];
    if (!known) throw new Refusal(`messages.${position}: unexpected block '${block.type}'`);
    refuseUnknown(block, known, `messages.${position}.`);
    if (block.type === "text" && !String(block.text).trim()) {
      throw new Refusal("text content blocks must contain non-whitespace text");
    }
    if (block.type === "thinking" && !block.signature) throw new Refusal("thinking.signature: required");
  }
  return blocks;
}
