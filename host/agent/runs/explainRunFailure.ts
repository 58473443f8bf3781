import { Failure, type FailureReport, ownReportOf, reportOf } from "../../../shared/failures/Failure.ts";
import { messageOf } from "../../api/ApiFailure.ts";
import { STATUS_CODES } from "../../api/nodeHttp.ts";

const LONGEST_MESSAGE = 1200;

/** For these HTTP statuses, the status alone tells the user what is wrong. */
const TELLING_STATUSES = ["401", "403", "429"];

/** What the user reads about a failed run. The report has a code if the words are the program's own. */
export function explainRunFailure(error: unknown, isHosted = false): FailureReport {
  const own = ownReportOf(error);
  // The usual message sends the user to the vendor's console. Users of the hosted models have none.
  if (isHosted && own?.code === "models.insufficientBalance")
    return reportOf(new Failure("models.hostedBalanceUsedUp"));
  if (own) return own;
  const text = messageOf(error).trim();
  if (text.startsWith("ENOSPC:")) return reportOf(new Failure("files.diskFull"));
  if (isWebPage(text)) {
    const status = /(?<!\d)[45]\d\d(?!\d)/.exec(text)?.[0];
    // A proxy sends such a status if the service behind it is down. The address is right then, so the user need not
    // check it.
    if (status?.startsWith("5")) return { message: `${status} ${STATUS_CODES[status] ?? "Server Error"}` };
    return reportOf(status ? new Failure("models.webPage", { status }) : new Failure("models.errorPage"));
  }
  return { message: text.length > LONGEST_MESSAGE ? `${text.slice(0, LONGEST_MESSAGE)}…` : text };
}

/**
 * Whether the server has sent a web page in place of a model's answer. The agent runtime may have kept only the status,
 * such as "404 Not Found".
 */
function isWebPage(text: string): boolean {
  const [status = ""] = text.split(" ", 1);
  const isBareStatus = text === `${status} ${STATUS_CODES[status]}` && !TELLING_STATUSES.includes(status);
  return isBareStatus || /<!doctype html|<html/i.test(text);
}
