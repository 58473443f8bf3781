import { vendorFailure } from "../../../runtime/models/streaming/vendorFailure.ts";
import {
  Failure,
  type FailureCode,
  type FailureValues,
  ownReportOf,
  reportOf,
} from "../../../shared/failures/Failure.ts";
import { failureInWords } from "../../shell/i18n/failureInWords.ts";

/** A failure that the page itself has found. */
export function inWords(code: FailureCode, values?: FailureValues): string {
  return failureInWords(reportOf(new Failure(code, values)));
}

/** What a provider's raw failure text means, in the user's words; nothing where no rule knows it. */
export function explanationOf(message: string, code?: string): string | undefined {
  const known = vendorFailure(message, code);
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
