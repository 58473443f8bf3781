import {
  Failure,
  type FailureCode,
  type FailureReport,
  type FailureValues,
  ownReportOf,
  reportOf,
} from "../../../shared/failures/Failure.ts";
import { isInsufficientBalance } from "../../../shared/insufficientBalance.ts";
import { failureInWords } from "../../shell/i18n/failureInWords.ts";

/** Whole numbers only: relays put long ids into their messages, which hold any three digits. */
const status = (codes: string) => `(?<!\\d)(${codes})(?!\\d)`;
const apiKey = String.raw`api[_\s-]?key`;
const badKey = "invalid|not valid|无效|错误|expired|过期";
/** A refused request: what is invalid there is its number of tokens, or a key in the schema of a tool. */
const notOfRequest = String.raw`^(?!(\w+: )?4(00|22) )[^]*`;

/**
 * What vendors, relays and systems say, compared in lower case: the first rule that fits explains it. What this program
 * says itself comes with a code.
 */
const rules: [FailureCode, (message: string) => boolean][] = [
  [
    "models.invalidKey",
    matching(
      status("401"),
      "unauthorized|authentication failed|auth fail",
      "invalid api key|invalid_api_key|invalid key|apikey",
      `${notOfRequest}(invalid.*(token|credential|secret)|(key|token).*invalid)`,
      `incorrect.*${apiKey}|${apiKey}.*incorrect`,
      `${apiKey}.*(${badKey})|(${badKey}).*${apiKey}`,
    ),
  ],
  ["models.insufficientBalance", isInsufficientBalance],
  ["models.forbidden", matching(status("403"), "forbidden|access denied")],
  ["models.timeout", matching("timeout|timed out")],
  ["models.refused", matching("refused|无法连接")],
  ["models.noModel", matching("no model")],
  ["models.emptyAnswer", matching("empty response")],
  // Relays answer with 503 when they lack the model.
  ["models.notFound", matching("model_not_found|无可用渠道")],
  ["models.busy", matching(status("503|529"), "too busy|overloaded|server is busy")],
  ["models.rateLimited", matching(status("429"), "rate limit|rate_limit|too many requests")],
  ["models.serverError", matching(status("500|502|504|52[0-4]"), "internal server error")],
  ["models.notFound", matching(status("404"), "does not exist")],
  [
    "models.unreachable",
    matching(
      "enotfound|eai_again|econnreset|unreach|bad port|socket hang up|other side closed|fetch failed$",
    ),
  ],
  // What a key with Chinese characters in it comes to.
  ["models.invalidKey", matching("iso-8859-1|bytestring")],
];

function matching(...patterns: string[]): (message: string) => boolean {
  const pattern = new RegExp(patterns.join("|"));
  return (message) => pattern.test(message);
}

/** A failure that the page itself has found. */
export function inWords(code: FailureCode, values?: FailureValues): string {
  return failureInWords(reportOf(new Failure(code, values)));
}

/** What a provider's raw failure text means; nothing where no rule knows it. */
export function vendorFailure(message: string): FailureReport | undefined {
  const lowerCase = message.toLowerCase();
  const [code] = rules.find(([, fits]) => fits(lowerCase)) ?? [];
  return code && reportOf(new Failure(code, { reason: message.replace(/^\w*Error: /, "") }));
}

/** The same in the user's words. */
export function explanationOf(message: string): string | undefined {
  const known = vendorFailure(message);
  return known && failureInWords(known);
}

/** The same, with the text itself where no rule knows it. */
export function friendlyError(message?: string): string {
  return message ? (explanationOf(message) ?? message) : inWords("models.unknown");
}

/** The same for whatever was thrown on the way to the provider. */
export function friendlyFailure(error: unknown): string {
  const own = ownReportOf(error);
  if (own) return failureInWords(own);
  if (!(error instanceof Error)) return friendlyError(String(error));
  return explanationOf(`${error.name}: ${error.message}`) ?? friendlyError(error.message);
}
