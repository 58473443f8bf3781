/*
 * Checks requests and writes streamed answers in the Responses format. `check` tests the top-level
 * members, the limit, the tools and then the input items, with narrower rules for a path that
 * contains /codex/. `speak` keeps one open item with the text gathered for it, and a list of
 * finished items that goes out with each response event. Beginning an item closes the one before,
 * and closing repeats the gathered text as a whole and moves the item to the list. `finish` has to
 * come last, since it closes the open item and reports the usage.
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

const members = names(
  `model input instructions stream store include max_output_tokens temperature top_p tools tool_choice
   parallel_tool_calls reasoning metadata prompt_cache_key prompt_cache_retention text truncation service_tier
   previous_response_id safety_identifier user`,
);
/**
 * The members that an input item may have, by its `type`. `checkItems` refuses a type without an
 * entry.
 */
const itemMembers: Record<string, ReadonlySet<string>> = {
  message: names("type role content id status phase"),
  reasoning: names("type id summary content encrypted_content status"),
  function_call: names("type id call_id name arguments status"),
  function_call_output: names("type id call_id output status"),
};

export const responses: WireFormat = {
  api: "openai-responses",
  path: "/responses",

  check(body, path) {
    refuseUnknown(body, members, "");
    const limit = body.max_output_tokens;
    if (path.includes("/codex/")) {
      // The subscription's endpoint is narrower than the public one.
      if (limit !== undefined) throw new Refusal("Unsupported parameter: max_output_tokens");
      if (body.store !== false) throw new Refusal("Store must be set to false");
      if (!body.instructions) throw new Refusal("Instructions are required");
    } else if (limit !== undefined && Number(limit) < 16) {
      throw new Refusal("'max_output_tokens' must be at least 16");
    }
    if (body.tools !== undefined) {
      for (const tool of listOf(body.tools, "tools")) {
        // Tools of other types, which have other members, pass without a check.
        if (tool.type !== "function") continue;
        refuseUnknown(tool, names("type name description parameters strict"), "tools.");
        checkToolName(tool.name);
      }
    }
    // An input that is a plain text has no items to check. Only `store: false` counts as unstored;
    // a missing `store` does not.
    if (typeof body.input !== "string") checkItems(listOf(body.input, "input"), body.store === false);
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
    let sequence = 0;
    const output: Json[] = [];
    let open: { item: Json; text: string } | undefined;
    // Events are numbered from 0 without gaps, as each one goes through here.
    const event = (type: string, rest: Json) => send({ type, sequence_number: sequence++, ...rest });
    const response = (status: string, rest: Json = {}) => ({
      response: { id: "resp_1", object: "response", model: body.model, status, output, ...rest },
    });

    const begin = (type: ItemType, item: Json) => {
      // Must come first: closing adds the old item to `output`, and the length of that list is the
      // index of the new one. Reasoning and then a message get the ids reasoning_0 and message_1.
      close();
      open = { item: { type, id: `${type}_${output.length}`, status: "in_progress", ...item }, text: "" };
      const { part, index } = itemEvents[type];
      event("response.output_item.added", { output_index: output.length, item: { ...open.item } });
      // A function call has no parts, so its arguments follow the added item directly.
      if (part) event(`${part}.added`, { ...place(), ...index, part: partOf(type, "") });
    };
    const place = () => ({ output_index: output.length, item_id: open?.item.id });
    const add = (type: ItemType, delta: string) => {
      // Gathered because `close` sends the whole text again in its done events.
      if (open) open.text += delta;
      event(`${itemEvents[type].text}.delta`, { ...place(), ...itemEvents[type].index, delta });
    };
    const close = () => {
      if (!open) return;
      const { item, text } = open;
      const type = item.type as ItemType;
      const names = itemEvents[type];
      const whole = type === "function_call" ? { arguments: text } : { text };
      // The done events go from the inside out: text, part, item. They need `open` and the length
      // of `output` unchanged, so the item is added and `open` cleared after them.
      event(`${names.text}.done`, { ...place(), ...names.index, ...whole });
      if (names.part) event(`${names.part}.done`, { ...place(), ...names.index, part: partOf(type, text) });
      if (type === "function_call") item.arguments = text;
      if (type === "message") item.content = [partOf(type, text)];
      if (type === "reasoning") {
        item.summary = [partOf(type, text)];
        // Lets the caller send the reasoning back with `store: false`, where `checkItems` refuses
        // it without this member.
        item.encrypted_content = `sealed: ${text}`;
      }
      item.status = "completed";
      event("response.output_item.done", { output_index: output.length, item });
      output.push(item);
      open = undefined;
    };

    event("response.created", response("in_progress"));
    return {
      text(piece) {
        if (open?.item.type !== "message") begin("message", { role: "assistant", content: [] });
        add("message", piece);
      },
      thinking(piece) {
        if (open?.item.type !== "reasoning") begin("reasoning", { summary: [] });
        add("reasoning", piece);
      },
      // Begins an item for each call, even right after another call, so that their arguments do
      // not run together.
      toolCall: (id, name) => begin("function_call", { call_id: id, name, arguments: "" }),
      toolArguments: (piece) => add("function_call", piece),
      failure(message) {
        // The open item is not closed: it gets no done event and is missing from the `output` of
        // the failed response.
        event("response.failed", response("failed", { error: { code: "server_error", message } }));
      },
      // The count is renamed to `written` because `output` is already the list of items.
      finish(reason, { input, output: written, cacheRead = 0, cacheWrite = 0 }) {
        // Without this the last item would be missing from the `output` of the final response.
        close();
        // Cached tokens are part of the input here. Input 10, cacheRead 100 and cacheWrite 20 give
        // 130, and with 5 written the total is 135.
        const input_tokens = input + cacheRead + cacheWrite;
        const usage = {
          input_tokens,
          input_tokens_details: { cached_tokens: cacheRead },
          output_tokens: written,
          output_tokens_details: { reasoning_tokens: 0 },
          total_tokens: input_tokens + written,
        };
        if (reason === "stop") event("response.completed", response("completed", { usage }));
        else {
          // Whatever reason other than "stop" comes in, the answer is reported as cut off by the
          // output limit.
          const incomplete_details = { reason: "max_output_tokens" };
          event("response.incomplete", response("incomplete", { usage, incomplete_details }));
        }
      },
    };
  },
};

type ItemType = "message" | "reasoning" | "function_call";

/** The beginnings of the event names that tell of one kind of item. */
const itemEvents: Record<ItemType, { text: string; part?: string; index?: Json }> = {
  message: { text: "response.output_text", part: "response.content_part", index: { content_index: 0 } },
  reasoning: {
    text: "response.reasoning_summary_text",
    part: "response.reasoning_summary_part",
    index: { summary_index: 0 },
  },
  function_call: { text: "response.function_call_arguments" },
};

function partOf(type: ItemType, text: string): Json {
  return type === "message" ? { type: "output_text", text, annotations: [] } : { type: "summary_text", text };
}

function checkItems(items: Json[], unstored: boolean): void {
  items.forEach((item, position) => {
    // An item without a type counts as a message.
    const type = String(item.type ?? "message");
    const known = itemMembers[type];
    if (!known) throw new Refusal(`Invalid item type: '${type}'`);
    refuseUnknown(item, known, `input[${position}].`);
    if (type === "message") checkContent(item, position);
    if (type === "function_call" && typeof item.arguments !== "string") {
      throw new Refusal("Tool arguments must be a text");
    }
    if (type === "reasoning") {
      const next = items[position + 1];
      // Reasoning must stand directly before something else from the model. Before a function_call
      // or an assistant message it passes; at the end of the input, before a user message or
      // before a function_call_output it is refused.
      const followed = next && (next.type !== "message" || next.role === "assistant");
      if (!followed || next.type === "function_call_output") {
        throw new Refusal(`Item '${item.id}' of type 'reasoning' lacks its required following item`);
      }
      // With nothing stored, an id alone leads nowhere, so the reasoning must bring its sealed
      // content along.
      if (unstored && !item.encrypted_content) throw new Refusal(`Item '${item.id}' not found`);
    }
  });
  // Calls and results are gathered over the whole input, so other items may stand between a call
  // and its result.
  const ids = (type: string) => items.filter((item) => item.type === type).map((item) => item.call_id);
  checkResults(ids("function_call"), ids("function_call_output"));
}

function checkContent({ role, content }: Json, position: number): void {
  if (typeof content === "string") return;
  // The allowed parts depend on who speaks: input_text in an assistant message is refused, as is
  // output_text in one of another role.
  const allowed = role === "assistant" ? ["output_text", "refusal"] : ["input_text", "input_image"];
  for (const part of listOf(content, `input[${position}].content`)) {
    if (!allowed.includes(String(part.type))) throw new Refusal(`Invalid part type: '${part.type}'`);
  }
}
