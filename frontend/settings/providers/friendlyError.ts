import { isInsufficientBalance } from "../../../shared/insufficientBalance.ts";
import { getI18n } from "../../shell/i18n/language.ts";

type Explanation = keyof ReturnType<typeof getI18n>["settings"]["providerErrors"];

/** Whole numbers only: relays put long ids into their messages, which hold any three digits. */
const status = (codes: string) => `(?<!\\d)(${codes})(?!\\d)`;
const apiKey = String.raw`api[_\s-]?key`;
const badKey = "invalid|无效|错误|expired|过期";

type Rule = [Explanation, (message: string) => boolean];

/** What the host finds out by itself, and words in Chinese. */
const hostFindings: Rule[] = [
  ["webPage", matching("模型接口返回")],
  ["invalidAddress", matching("模型接口地址无效")],
  ["unfinishedAnswer", matching("模型流未返回完成事件")],
  ["messageTooLong", matching("这条消息太长")],
  ["contextTooSmall", matching("系统指令和工具说明")],
  ["folderSilent", matching("无法访问该位置")],
];

/** The first rule that fits explains a failure; messages are compared in lower case. */
const rules: Rule[] = [
  ...hostFindings,
  [
    "invalidKey",
    matching(
      status("401"),
      "unauthorized|authentication failed|auth fail",
      "invalid api key|invalid_api_key|invalid key|apikey",
      "invalid.*(token|credential|secret)|(key|token).*invalid",
      `incorrect.*${apiKey}|${apiKey}.*incorrect`,
      `${apiKey}.*(${badKey})|(${badKey}).*${apiKey}`,
    ),
  ],
  ["insufficientBalance", isInsufficientBalance],
  ["forbidden", matching(status("403"), "forbidden|access denied")],
  ["timeout", matching("timeout|timed out")],
  ["refused", matching("refused|无法连接")],
  ["noModel", matching("no model")],
  ["emptyAnswer", matching("没有返回最终回答|没有返回任何内容|empty response")],
  // Relays answer with 503 when they lack the model.
  ["notFound", matching("model_not_found|无可用渠道")],
  ["busy", matching(status("503|529"), "too busy|overloaded|server is busy")],
  ["rateLimited", matching(status("429"), "rate limit|rate_limit|too many requests")],
  ["serverError", matching(status("500|502|504|52[0-4]"), "internal server error")],
  ["notFound", matching(status("404"), "does not exist")],
  [
    "unreachable",
    matching(
      "enotfound|eai_again|econnreset|unreach|bad port|socket hang up|other side closed|fetch failed$",
    ),
  ],
  ["invalidAddress", matching("invalid url")],
  // What a key with Chinese characters in it comes to.
  ["invalidKey", matching("iso-8859-1|bytestring")],
];

function matching(...patterns: string[]): (message: string) => boolean {
  const pattern = new RegExp(patterns.join("|"));
  return (message) => pattern.test(message);
}

export function isHostFinding(message: string): boolean {
  return hostFindings.some(([, fits]) => fits(message));
}

/** What a provider's raw failure text means to the user; nothing where no rule knows it. */
export function explanationOf(message: string): string | undefined {
  const lowerCase = message.toLowerCase();
  const fitting = rules.find(([, fits]) => fits(lowerCase));
  if (!fitting) return undefined;
  const [kind] = fitting;
  const explanation = getI18n().settings.providerErrors[kind];
  // Only the provider's own words tell whether it is the address or the model that it does not know.
  if (kind === "notFound") return `${explanation} (${message.replace(/^\w*Error: /, "")})`;
  const [pageStatus] = (kind === "webPage" && /[45]\d\d/.exec(message)) || [];
  return pageStatus ? `${explanation} (${pageStatus})` : explanation;
}

/** The same, with the text itself where no rule knows it. */
export function friendlyError(message?: string): string {
  return message ? (explanationOf(message) ?? message) : getI18n().settings.providerErrors.unknown;
}

/** The same for whatever was thrown on the way to the provider. */
export function friendlyFailure(error: unknown): string {
  if (!(error instanceof Error)) return friendlyError(String(error));
  return explanationOf(`${error.name}: ${error.message}`) ?? friendlyError(error.message);
}
