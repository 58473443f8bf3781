import { expect, test } from "vitest";
import { LLMError } from "../types.ts";
import { isContextOverflow, type Lesson, lessonOf, namedWindow } from "./refusedRequests.ts";

const refusal = (message: string, statusCode = 400) =>
  new LLMError(`${statusCode} ${message}`, { code: "unknown", statusCode });

test.each<[string, Lesson | undefined]>([
  [
    "<400> InternalError.Algo.InvalidParameter: Range of max_tokens should be [1, 32768]",
    { maxTokens: 32_768 },
  ],
  [
    "max_tokens is too large: 262144. This model supports at most 4096 completion tokens, whereas you provided 262144.",
    { maxTokens: 4096 },
  ],
  [
    "max_tokens: 262144 > 64000, which is the maximum allowed number of output tokens for claude-3-5-haiku-20241022",
    { maxTokens: 64_000 },
  ],
  [
    "Failed to deserialize the JSON body into the target type: messages[1]: unknown variant `image_url`, expected `text`",
    { compat: { takesPictures: false } },
  ],
  [
    "Invalid content type. image_url is only supported by certain models.",
    { compat: { takesPictures: false } },
  ],
  ["No endpoints found that support image input", { compat: { takesPictures: false } }],
  ["The model is not a VLM (Vision Language Model).", { compat: { takesPictures: false } }],
  [
    "image input is not supported - hint: you may need to provide the mmproj",
    { compat: { takesPictures: false } },
  ],
  [
    "The image format is not supported. Only png, jpeg, gif and webp images are supported.",
    { compat: { takesPictures: false }, isPassing: true },
  ],
  [
    "messages.1.content.0.image: image exceeds 5 MB maximum: 7340032 bytes > 5242880 bytes",
    { compat: { takesPictures: false }, isPassing: true },
  ],
  ["1210 max_tokens 参数非法 (request id: 2025040150050-31000)", undefined],
  ["Invalid schema for function 'read': 4096 is not of type 'string'", undefined],
])("'%s' teaches %o", (message, lesson) => {
  expect(lessonOf(refusal(message), 262_144)).toEqual(lesson);
});

test.each<[string, number | undefined]>([
  ["Range of input length should be [1, 129024]", 129_024],
  ["length of prompt_tokens (140000) must be less than max_seq_len (131072).", 131_072],
  ["max_total_tokens (264144) must be less than or equal to max_seq_len (131072)", 131_072],
  ["This model's maximum prompt length is 131072 but the request contains 140000 tokens.", 131_072],
  [
    "'max_tokens' is too large: 262144. This model's maximum context length is 32768 tokens and your request has 9000 input tokens",
    32_768,
  ],
  ["Input length 231001 exceeds the maximum length 229376.", 229_376],
  ["The input token count (1200000) exceeds the maximum number of tokens allowed (1048576).", 1_048_576],
  ["The model is loaded with context length of only 4096 tokens, which is not enough.", 4096],
  ["request (21045 tokens) exceeds the available context size (4096 tokens), try increasing it", 4096],
  ["The input (13000 tokens) is longer than the model's context length (16384 tokens).", 16_384],
  ["Requested token count exceeds the model's maximum context length of 16384 tokens.", 16_384],
  [
    "The number of tokens to keep from the initial prompt is greater than the context length (n_keep: 13000>= n_ctx: 8192).",
    8192,
  ],
  ["Cannot truncate prompt with n_keep (13000) >= n_ctx (4096)", 4096],
  ["1261 Prompt exceeds max length", undefined],
  ["Prompt 超长", undefined],
])("'%s' speaks of a request that is too long for %s", (message, window) => {
  expect(isContextOverflow(refusal(message))).toBe(true);
  expect(namedWindow(refusal(message))).toBe(window);
  expect(lessonOf(refusal(message), 262_144)).toBeUndefined();
});

test("a limit of the answer, or a forbidden prompt, is no such request", () => {
  const messages = ["Range of max_tokens should be [1, 32768]", "The prompt is not allowed"];
  expect(messages.map((message) => isContextOverflow(refusal(message)))).toEqual([false, false]);
});
