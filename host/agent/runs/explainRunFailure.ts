import { Failure, type FailureReport, ownReportOf, reportOf } from "../../../shared/failures/Failure.ts";
import { messageOf } from "../../api/ApiFailure.ts";
import { STATUS_CODES } from "../../api/nodeHttp.ts";

const LONGEST_MESSAGE = 1200;

/** These say by themselves what is wrong, even without a word more. */
const TELLING_STATUSES = ["401", "403", "429"];

/** What the user reads about a failed run; with a code where the words are ours. */
export function explainRunFailure(error: unknown, isHosted = false): FailureReport {
  const own = ownReportOf(error);
  // Who uses the hosted models has no vendor's console.
  if (isHosted && own?.code === "models.insufficientBalance")
    return reportOf(new Failure("models.hostedBalanceUsedUp"));
  if (own) return own;
  const text = messageOf(error).trim();
  if (text.startsWith("ENOSPC:")) return reportOf(new Failure("files.diskFull"));
  if (isWebPage(text)) {
    const status = /(?<!\d)[45]\d\d(?!\d)/.exec(text)?.[0];
    // A proxy says so when the service behind it is down: the address is right then.
    if (status?.startsWith("5")) return { message: `${status} ${STATUS_CODES[status] ?? "Server Error"}` };
    return reportOf(status ? new Failure("models.webPage", { status }) : new Failure("models.errorPage"));
  }
  return { message: text.length > LONGEST_MESSAGE ? `${text.slice(0, LONGEST_MESSAGE)}…` : text };
}

/** Whether a web page came in the place of an answer. The agent runtime keeps only its bare status. */
function isWebPage(text: string): boolean {
  const [status = ""] = text.split(" ", 1);
  const isBareStatus = text === `${status} ${STATUS_CODES[status]}` && !TELLING_STATUSES.includes(status);
  return isBareStatus || /<!doctype html|<html/i.test(text);
}
