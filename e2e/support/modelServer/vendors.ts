import { type Json, listOf, Refusal } from "./script.ts";

interface Chat {
  body: Json;
  path: string;
}

/** The signature of a call, as Google gives it and wants it back. */
export const signatureOf = (callId: unknown) => `signed: ${callId}`;
const SIGNATURE_OF_OTHERS = "skip_thought_signature_validator";
/** It passes signatures on in a form of its own. */
const OPEN_ROUTER_PATH = "/api/v1/";

/**
 * What single servers and models refuse of a chat that keeps to the format, in their own words. A row's pattern is
 * looked for in the path and the model's id.
 */
const rules: [pattern: RegExp, refusalOf: (chat: Chat) => string | false | undefined][] = [
  [
    / (?!.*gemini)/,
    ({ body }) =>
      JSON.stringify(body.messages).includes('"extra_content":') &&
      "Unknown parameter: 'messages[].tool_calls[].extra_content'",
  ],
  [
    /^\/api\/(coding\/)?v3\/.* kimi-k2\.5$/,
    ({ body: { max_tokens: asked } }) =>
      Number(asked) > 32_768 &&
      `The parameter \`max_tokens\` specified in the request are not valid: integer above maximum value, expected a value <= 32768, but got ${asked} instead. Request id: 0217500321904112`,
  ],
  [
    / gpt-5-relayed$/,
    ({ body: { max_tokens, temperature = 1 } }) => {
      if (max_tokens !== undefined)
        return "Unsupported parameter: 'max_tokens' is not supported with this model. Use 'max_completion_tokens' instead.";
      return (
        temperature !== 1 &&
        `Unsupported value: 'temperature' does not support ${temperature} with this model. Only the default (1) value is supported.`
      );
    },
  ],
  [
    / text-only$/,
    ({ body }) =>
      JSON.stringify(body.messages).includes('"image_url"') &&
      "Failed to deserialize the JSON body into the target type: messages[1]: unknown variant `image_url`, expected `text`",
  ],
  [
    / kimi-k2\.6$/,
    ({ body }) => {
      if (body.temperature !== undefined && body.temperature !== 1)
        return "invalid temperature: only 1 is allowed for this model";
      return (
        answersIn(body).some(({ tool_calls, reasoning_content }) => tool_calls && !reasoning_content) &&
        "thinking is enabled but reasoning_content is missing in assistant tool call message at index 2"
      );
    },
  ],
  [
    /[ /](deepseek-v4|brain-4)/,
    ({ body }) =>
      answersIn(body).some(({ reasoning_content }) => !reasoning_content) &&
      "The `reasoning_content` in the thinking mode must be passed back to the API.",
  ],
  [
    / mistral-/,
    ({ body }) => {
      const roles = listOf(body.messages, "messages").map(({ role }) => role);
      return roles.join(" ").includes("tool user") && "Unexpected role 'user' after role 'tool'";
    },
  ],
  [
    /[ /]gemini-3/,
    ({ path, body }) => {
      const calling = answersIn(body).filter(({ tool_calls }) => tool_calls);
      const firstCalls = calling.map(({ tool_calls }) => (tool_calls as Json[])[0] as Json);
      const isSigned = ({ id, extra_content }: Json) => {
        const { google } = (extra_content ?? {}) as { google?: Json };
        return [signatureOf(id), SIGNATURE_OF_OTHERS].includes(String(google?.thought_signature));
      };
      const isAsWanted = path.startsWith(OPEN_ROUTER_PATH)
        ? calling.every(({ reasoning_details }) => (reasoning_details as Json[] | undefined)?.[0]?.data)
        : firstCalls.every(isSigned);
      return !isAsWanted && "Function call is missing a thought_signature in functionCall parts.";
    },
  ],
];

export function checkVendor(chat: Chat): void {
  for (const [pattern, refusalOf] of rules) {
    const refusal = pattern.test(`${chat.path} ${chat.body.model}`) && refusalOf(chat);
    if (refusal) throw new Refusal(refusal);
  }
}

function answersIn({ messages }: Json): Json[] {
  return listOf(messages, "messages").filter(({ role }) => role === "assistant");
}
