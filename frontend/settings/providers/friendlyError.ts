import { isInsufficientBalance } from "../../../shared/insufficientBalance.ts";
import { getI18n } from "../../shell/i18n/language.ts";

type Explanation = keyof ReturnType<typeof getI18n>["settings"]["providerErrors"];

const apiKey = String.raw`api[_\s-]?key`;
const badKey = "invalid|无效|错误|expired|过期";

/** The first rule that fits explains a failure; messages are compared in lower case. */
const rules: [Explanation, RegExp | ((message: string) => boolean)][] = [
  [
    "invalidKey",
    new RegExp(
      [
        "401|unauthorized|authentication failed|auth fail",
        "invalid api key|invalid_api_key|invalid key|apikey",
        "invalid.*(token|credential|secret)|(key|token).*invalid",
        `incorrect.*${apiKey}|${apiKey}.*incorrect`,
        `${apiKey}.*(${badKey})|(${badKey}).*${apiKey}`,
      ].join("|"),
    ),
  ],
  ["insufficientBalance", isInsufficientBalance],
  ["forbidden", /403|forbidden|access denied/],
  ["timeout", /timeout|timed out/],
  ["refused", /refused|无法连接/],
  ["noModel", /no model/],
  ["emptyAnswer", /没有返回最终回答|没有返回任何内容|empty response/],
  ["busy", /503|529|too busy|overloaded|server is busy/],
  ["rateLimited", /429|rate limit|rate_limit|too many requests/],
  ["serverError", /500|502|internal server error/],
];

/** What a provider's raw failure text means to the user; the text itself where no rule knows it. */
export function friendlyError(message?: string): string {
  const texts = getI18n().settings.providerErrors;
  if (!message) return texts.unknown;
  const lowerCase = message.toLowerCase();
  const fitting = rules.find(([, rule]) =>
    typeof rule === "function" ? rule(lowerCase) : rule.test(lowerCase),
  );
  return fitting ? texts[fitting[0]] : message;
}
