import type { LLMError, ModelCompat } from "../types.ts";

/** What a refusal says of the model. */
export interface Lesson {
  maxTokens?: number;
  compat?: ModelCompat;
  /** Only this request needs it, so it is not remembered. */
  isPassing?: true;
}

/** How vendors say that a request was too long. */
const OVERFLOW = new RegExp(
  [
    "context.?(length|window|size|limit)",
    "maximum (context|prompt)",
    "(prompt|input|request|messages?).{0,30} too (long|large)",
    "too many (input |prompt )?tokens",
    "(exceeds?|over|beyond).{0,40}(token|context|max(imum)? length)",
    "range of input length|max_seq_len|n_ctx",
    "reduce the length",
    "(上下文|输入|请求).{0,20}(超过|超出|过长)",
    "超[过出].{0,20}(上下文|长度|token)",
    "prompt\\s*超长",
  ].join("|"),
  "i",
);

/** The size of the window, beside the words that name it. */
const WINDOW = new RegExp(
  `(?:${[
    "input length should be \\[\\d+, ?|input length \\d+ exceeds the maximum length ",
    "maximum (?:context|prompt) length (?:is|of) |context length of only |context (?:size|length) \\(",
    "max_seq_len \\(|n_ctx\\W+",
    "token limit: ?|tokens > |number of tokens allowed \\(",
  ].join("|")})(\\d+)`,
  "i",
);

const ANSWER_LIMIT = /max_?(completion_|output_|new_)?tokens|(completion|output) tokens|can only afford/i;

/** Groq counts the longest possible answer among the tokens that an account may use in a minute. */
const MINUTE_LIMIT = /request too large.*limit (\d+), requested (\d+)/is;

/** Tokens. What is smaller in such a message is a status or a code, and no use as a limit. */
const LEAST_ANSWER = 2048;

/** Any other fault of a picture. The request goes again without it: the conversation would else be refused for ever. */
const BAD_PICTURE = /\bimage|图片|图像/i;

const NO_PICTURES = new RegExp(
  [
    "(image_url|image|vision)( inputs?)? (is |are )?(not|only) (supported|enabled|allowed)",
    "not (support|accept) (image|vision|multi-?modal)(?! format)|support (image|vision) input",
    "unknown variant .?image_url|unexpected item type in content|not a (vlm|vision|multi-?modal)",
    "不支持.{0,9}(图片|图像|视觉|多模态)|(图片|图像).{0,9}不支持",
  ].join("|"),
  "i",
);

const ways: [RegExp, ModelCompat][] = [
  [/max_tokens.*use '?max_completion_tokens/is, { maxTokensField: "max_completion_tokens" }],
  [/temperature.*(only|not support|unsupported|deprecated)/is, { supportsTemperature: false }],
  [/reasoning_content.*(passed back|missing)/is, { wantsThoughtsBack: true }],
  [NO_PICTURES, { takesPictures: false }],
];

/** Whether a provider refused a request because it was too long; each says so in words of its own. */
export function isContextOverflow({ statusCode, message, rawBody = "" }: LLMError): boolean {
  if (statusCode === 413) return true;
  // Status 429 speaks of the tokens that an account may use in a minute, not of the window.
  if (statusCode === 429) return false;
  return OVERFLOW.test(message) || OVERFLOW.test(rawBody);
}

/** The model's true window, where such a refusal names it. */
export function namedWindow(error: LLMError): number | undefined {
  const [, size] = (isContextOverflow(error) && WINDOW.exec(`${error.message} ${error.rawBody}`)) || [];
  return size ? Number(size) : undefined;
}

/** What can be learned from a refusal; `asked` is the length of the answer that the request allowed. */
export function lessonOf(error: LLMError, asked = 0): Lesson | undefined {
  const { statusCode = 0, message } = error;
  const [, allowed, counted] = MINUTE_LIMIT.exec(message) ?? [];
  if (allowed) {
    const maxTokens = asked + Number(allowed) - Number(counted);
    return maxTokens < LEAST_ANSWER ? undefined : { maxTokens, isPassing: true };
  }
  // OpenRouter has no endpoint for a picture, and llama.cpp fails by it.
  if (![400, 402, 404, 422, 500].includes(statusCode)) return undefined;
  // The request is too long, so that a shorter answer does not help.
  if (namedWindow(error)) return undefined;
  const [, compat] = ways.find(([refusal]) => refusal.test(message)) ?? [];
  if (compat) return { compat };
  if (BAD_PICTURE.test(message)) return { compat: { takesPictures: false }, isPassing: true };
  if (!ANSWER_LIMIT.test(message)) return undefined;
  // Each names its limit in another way, often beside what was asked for; parts of names and ids are no limits.
  const numbers = message.match(/(?<![\w.-])\d+(?![\w-])/g)?.map(Number) ?? [];
  const limits = numbers.filter((number) => number >= LEAST_ANSWER && number < asked);
  if (limits.length === 0) return undefined;
  // What an account can pay for changes with its next payment, and with each request.
  return { maxTokens: Math.max(...limits), ...(statusCode === 402 && { isPassing: true }) };
}
