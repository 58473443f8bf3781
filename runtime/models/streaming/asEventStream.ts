import { Failure } from "../../../shared/failures/Failure.ts";
import { jsonIn, recordOf, recordsIn } from "../../../shared/looseValues.ts";
import { LLMError, type ModelApi } from "../types.ts";
import { failedWith, messageIn } from "./failures.ts";

type Answer = Record<string, unknown>;

/** For each format, turns a complete answer into the events of a stream. Undefined if it has another format. */
const eventsOf: Partial<Record<ModelApi, (answer: Answer) => object[] | undefined>> = {
  "openai-completions": (answer) => {
    if (!Array.isArray(answer.choices)) return undefined;
    const choices = recordsIn(answer.choices).map(({ message, ...choice }) => ({
      ...choice,
      delta: message,
    }));
    return [{ ...answer, choices }];
  },
  "openai-responses": (answer) => {
    if (!Array.isArray(answer.output)) return undefined;
    const items = recordsIn(answer.output).flatMap((item) => [
      ...recordsIn(item.type === "message" ? item.content : []).map(({ text, refusal }) => ({
        type: "response.output_text.delta",
        delta: text ?? refusal ?? "",
      })),
      { type: "response.output_item.done", item },
    ]);
    return [...items, { type: `response.${answer.status ?? "completed"}`, response: answer }];
  },
};

/**
 * Some gateways ignore that a stream was asked for, and send the whole answer at once. This turns it into a stream.
 * Throws if the response is no answer of a model, such as an error page.
 */
export async function asEventStream(response: Response, api: ModelApi): Promise<Response> {
  const convert = eventsOf[api];
  if (!convert || !response.body || response.headers.get("content-type")?.includes("event-stream"))
    return response;
  // A stream may come with any content type, so look at its first character instead.
  const [start, whole] = response.body.tee();
  const first = await firstCharacterOf(start);
  if (first !== "{" && first !== "<") return new Response(whole, response);
  const text = await new Response(whole).text();
  if (first === "<") throw failedWith(new Failure("models.errorPage"), { code: "unknown" });
  const events = convert(recordOf(jsonIn(text)));
  if (!events) throw new LLMError(messageIn(text) ?? text, { code: "unknown" });
  return new Response(events.map((event) => `data: ${JSON.stringify(event)}\n\n`).join(""));
}

async function firstCharacterOf(stream: ReadableStream<Uint8Array>): Promise<string | undefined> {
  const reader = stream.getReader();
  try {
    for (;;) {
      const { value, done } = await reader.read();
      const [first] = new TextDecoder().decode(value).trimStart();
      if (first || done) return first;
    }
  } finally {
    reader.cancel().catch(() => {});
  }
}
