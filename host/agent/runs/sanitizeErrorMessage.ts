import { isInsufficientBalance } from "../../../shared/insufficientBalance.ts";
import { messageOf } from "../../api/ApiFailure.ts";
import { STATUS_CODES } from "../../api/nodeHttp.ts";

const LONGEST_MESSAGE = 1200;

/** These say by themselves what is wrong, even without a word more. */
const TELLING_STATUSES = ["401", "403", "429"];

/** What the user reads about a failed run. */
export function sanitizeErrorMessage(error: unknown): string {
  const text = messageOf(error).trim();
  if (isInsufficientBalance(text)) {
    return "模型服务余额不足或额度已用完，请前往服务商控制台充值或续费后重试";
  }
  if (isWebPage(text)) {
    const status = /(?<!\d)[45]\d\d(?!\d)/.exec(text)?.[0];
    // A proxy says so when the service behind it is down: the address is right then.
    if (status?.startsWith("5")) return `${status} ${STATUS_CODES[status] ?? "Server Error"}`;
    const finding = status ? `模型接口返回 ${status}` : "模型接口返回 HTML 错误页";
    return `${finding}。请检查服务商的 Base URL 是否为 OpenAI 兼容接口的根地址（例如 https://api.example.com/v1），不要填写网页、文档页或其他错误路径（完整的 chat/completions 路径除外）`;
  }
  return text.length > LONGEST_MESSAGE ? `${text.slice(0, LONGEST_MESSAGE)}…` : text;
}

/** Of a page that stands in the place of a model, the agent runtime leaves only the bare status. */
function isWebPage(text: string): boolean {
  const [status = ""] = text.split(" ", 1);
  const isBareStatus = text === `${status} ${STATUS_CODES[status]}` && !TELLING_STATUSES.includes(status);
  return isBareStatus || /<!doctype html|<html/i.test(text);
}
