/*
 * Checks requests and writes streamed answers in the Chat Completions format. `check` goes through
 * the top-level members, the output limit, the tools and the messages, and leaves what depends on
 * the vendor to `checkVendor` at the end; the first broken rule throws a Refusal. `speak` sends an
 * opening chunk with the role and returns a speaker that turns what it is told into chunks. Its
 * methods share the count of tool calls, so `toolCall` must come before the `toolArguments` that
 * belong to it, and `finish` comes last.
 */
import {
  checkResults,
  checkToolName,
  type Json,
  listOf,
  names,
  Refusal,
  refuseUnknown,
  type WireFormat,
} from "./script.ts";
import { checkVendor, signatureOf } from "./vendors.ts";

const members = names(
  `model messages stream stream_options max_tokens max_completion_tokens temperature top_p stop tools tool_choice
   parallel_tool_calls reasoning_effort store metadata prompt_cache_key prompt_cache_retention seed n user
   frequency_penalty presence_penalty response_format service_tier verbosity
   thinking enable_thinking reasoning`,
);
/**
 * The members that a message may have, by its `role`. `checkMessages` refuses a role without an
 * entry.
 */
const messageMembers: Record<string, ReadonlySet<string>> = {
  system: names("role content name"),
  developer: names("role content name"),
  user: names("role content name"),
  assistant: names("role content name tool_calls reasoning_content reasoning reasoning_details"),
  tool: names("role content tool_call_id"),
};

export const chatCompletions: WireFormat = {
  api: "openai-completions",
  path: "/chat/completions",

  check(body, path) {
    refuseUnknown(body, members, "");
    if (body.max_tokens !== undefined && body.max_completion_tokens !== undefined) {
      throw new Refusal("'max_tokens' and 'max_completion_tokens' cannot both be set");
    }
    // Without either limit the 2 stands in, which passes with and without tools. A limit of 1 is
    // refused as soon as there are tools.
    const limit = Number(body.max_tokens ?? body.max_completion_tokens ?? 2);
    if (limit < (body.tools ? 2 : 1)) throw new Refusal("The output limit is too small");
    if (body.tools !== undefined) {
      for (const tool of listOf(body.tools, "tools")) {
        const definition = tool.function as Json;
        refuseUnknown(definition, names("name description parameters strict"), "tools.function.");
        checkToolName(definition.name);
        // Only Google refuses this, and then every request with such a tool. Here all models do, so that any test tells.
        if (/"type":\[|"exclusiveMinimum"/.test(JSON.stringify(definition.parameters)))
          throw new Refusal(`${definition.name}: Proto field is not repeating, cannot start list`);
      }
    } else if (body.tool_choice !== undefined) throw new Refusal("'tool_choice' needs 'tools'");
    checkMessages(listOf(body.messages, "messages"));
    checkVendor({ body, path });
  },

  errorBody: (status, message) => ({
    error: {
      message,
      type: status < 500 ? "invalid_request_error" : "server_error",
      param: null,
      code: null,
    },
  }),

  speak(body, send) {
    const chunk = (choices: Json[], rest: Json = {}) =>
      send({
        id: "chatcmpl-1",
        object: "chat.completion.chunk",
        created: 1,
        model: body.model,
        choices,
        ...rest,
      });
    const delta = (content: Json) => chunk([{ index: 0, delta: content, finish_reason: null }]);
    let calls = 0;
    delta({ role: "assistant", content: "" });
    return {
      text: (content) => delta({ content }),
      thinking: (reasoning_content) => delta({ reasoning_content }),
      toolCall(id, name) {
        const signed = { extra_content: { google: { thought_signature: signatureOf(id) } } };
        // Must be read before `calls++` below: the signature goes with the first call of an
        // answer, and further calls have none.
        const isSigned = calls === 0 && /gemini-3/.test(String(body.model));
        // The call takes the count before it is raised, so the first has index 0. `toolArguments`
        // then finds the latest call at `calls - 1`.
        const call = { index: calls++, id, type: "function", function: { name, arguments: "" } };
        delta({ tool_calls: [{ ...call, ...(isSigned && signed) }] });
      },
      toolArguments: (piece) => delta({ tool_calls: [{ index: calls - 1, function: { arguments: piece } }] }),
      // ModelServer does not call `finish` after a failure, so neither a finish_reason nor [DONE]
      // follows this.
      failure: (message) => send({ error: { message, type: "server_error" } }),
      finish(reason, { input, output, cacheRead = 0, cacheWrite = 0 }) {
        // "stop" becomes "tool_calls" once a call was made, while another reason such as "length"
        // stays as it is.
        const finish_reason = reason === "stop" && calls > 0 ? "tool_calls" : reason;
        chunk([{ index: 0, delta: {}, finish_reason }]);
        // Usage is sent only to a caller that asked for it, in a chunk of its own with an empty
        // `choices`. Code that reads `choices[0]` has to bear that.
        if ((body.stream_options as Json | undefined)?.include_usage) {
          // Here the prompt count includes the cached tokens. Input 10, cacheRead 100 and
          // cacheWrite 20 give 130 prompt tokens, of which 100 are cached; with 5 written the
          // total is 135.
          const prompt_tokens = input + cacheRead + cacheWrite;
          chunk([], {
            usage: {
              prompt_tokens,
              completion_tokens: output,
              total_tokens: prompt_tokens + output,
              prompt_tokens_details: { cached_tokens: cacheRead },
            },
          });
        }
        send("[DONE]");
      },
    };
  },
};

function checkMessages(messages: Json[]): void {
  for (let position = 0; position < messages.length; position++) {
    const message = messages[position] as Json;
    const known = messageMembers[String(message.role)];
    if (!known) throw new Refusal(`Invalid role: '${message.role}'`);
    refuseUnknown(message, known, `messages[${position}].`);
    // The loop at the end takes the results that directly follow their calls, so a tool message
    // that gets here stands elsewhere.
    if (message.role === "tool") throw new Refusal("A tool message must follow the message with its call");
    if (message.role !== "assistant") {
      checkContent(message.content, position);
      continue;
    }
    // Content is checked here only for an assistant message without calls; beside calls it is not
    // looked at.
    if (message.tool_calls === undefined) {
      checkContent(message.content, position);
      continue;
    }
    const calls = listOf(message.tool_calls, "tool_calls");
    for (const call of calls) {
      const { name, arguments: text } = call.function as Json;
      checkToolName(name);
      if (typeof text !== "string") throw new Refusal("Tool arguments must be a text");
    }
    const results: unknown[] = [];
    // Moves the outer position along. With calls at 1 and results at 2 and 3, it stops at 3 and
    // the outer loop goes on at 4.
    while (messages[position + 1]?.role === "tool") {
      const result = messages[++position] as Json;
      refuseUnknown(result, messageMembers.tool as ReadonlySet<string>, `messages[${position}].`);
      results.push(result.tool_call_id);
    }
    // Runs for an empty `results` too, so calls that no tool message follows are also compared.
    checkResults(
      calls.map((call) => call.id),
      results,
    );
  }
}

function checkContent(content: unknown, position: number): void {
  // A text passes whatever its length, even an empty one.
  if (typeof content === "string") return;
  for (const part of listOf(content, `messages[${position}].content`)) {
    if (part.type === "text" && typeof part.text === "string") continue;
    if (part.type === "image_url" && typeof (part.image_url as Json)?.url === "string") continue;
    throw new Refusal(`Invalid part in 'messages[${position}].content'`);
  }
}
