import type { LLMError, ModelCompat } from "../types.ts";

/** What a refused request has taught about the model, so that the next try can avoid it. */
export interface Lesson {
  maxTokens?: number;
  compat?: ModelCompat;
  /** What was learned holds only for the refused request, so it is not remembered for later ones. */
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

/** Finds the size of the context window in an error's message, by the words beside it. */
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

/**
 * Groq's message about the limit of tokens per minute. The longest answer that the request allows counts, too, so
 * asking for a shorter one helps.
 */
const MINUTE_LIMIT = /request too large.*limit (\d+), requested (\d+)/is;

/** In tokens. A smaller number in an error's message is a status or a code, or is useless as a limit for the answer. */
const LEAST_ANSWER = 2048;

/**
 * Matches any other complaint about a picture. The request is then repeated without pictures. Otherwise the whole
 * conversation would be refused for ever.
 */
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
  // Status 429 is about the tokens that an account may use in a minute, not about the context window.
  if (statusCode === 429) return false;
  return OVERFLOW.test(message) || OVERFLOW.test(rawBody);
}

/** The true size of the model's context window, if it is named in the refusal of a request that was too long. */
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
  // Other statuses say nothing about the model. OpenRouter answers 404 if it has no endpoint that takes pictures, and
  // llama.cpp fails with 500 because of a picture.
  if (![400, 402, 404, 422, 500].includes(statusCode)) return undefined;
  // The request is too long, so that a shorter answer does not help.
  if (namedWindow(error)) return undefined;
  const [, compat] = ways.find(([refusal]) => refusal.test(message)) ?? [];
  if (compat) return { compat };
  if (BAD_PICTURE.test(message)) return { compat: { takesPictures: false }, isPassing: true };
  if (!ANSWER_LIMIT.test(message)) return undefined;
  // Every vendor words the limit for the answer differently, often with the requested length beside it. So all numbers
  // are looked at, except those inside names and ids.
  const numbers = message.match(/(?<![\w.-])\d+(?![\w-])/g)?.map(Number) ?? [];
  const limits = numbers.filter((number) => number >= LEAST_ANSWER && number < asked);
  if (limits.length === 0) return undefined;
  // Status 402 means that the account cannot pay for a longer answer. That changes with its next payment and with each
  // request, so it is not remembered.
  return { maxTokens: Math.max(...limits), ...(statusCode === 402 && { isPassing: true }) };
}
