import type { LLMError } from "../models/types.ts";

const OVERFLOW = new RegExp(
  [
    "context.?(length|window|size|limit)",
    "maximum context",
    "(prompt|input|request|messages?).{0,30} too (long|large)",
    "too many (input |prompt )?tokens",
    "(exceeds?|over|beyond).{0,40}(token|context)",
    "reduce the length",
    "(上下文|输入|请求).{0,20}(超过|超出|过长)",
    "超[过出].{0,20}(上下文|长度|token)",
  ].join("|"),
  "i",
);

/** Whether a provider refused a request because it was too long; each says so in words of its own. */
export function isContextOverflow({ statusCode, message, rawBody = "" }: LLMError): boolean {
  if (statusCode === 413) return true;
  // These speak of the tokens that an account may use in a minute.
  if (statusCode === 429) return false;
  return OVERFLOW.test(message) || OVERFLOW.test(rawBody);
}
