import { vendorFailure } from "../../../runtime/models/streaming/vendorFailure.ts";
import {
  Failure,
  type FailureCode,
  type FailureValues,
  ownReportOf,
  reportOf,
} from "../../../shared/failures/Failure.ts";
import { failureInWords } from "../../shell/i18n/failureInWords.ts";

/** The text, in the user's language, for a failure that the page itself has noticed. */
export function inWords(code: FailureCode, values?: FailureValues): string {
  return failureInWords(reportOf(new Failure(code, values)));
}

/** Explains a provider's error message in the user's language. Undefined when no rule knows the message. */
export function explanationOf(message: string, code?: string): string | undefined {
  const known = vendorFailure(message, code);
  return known && failureInWords(known);
}

/** Explains a provider's error message like `explanationOf`. If no rule knows the message, returns it unchanged. */
export function friendlyError(message?: string): string {
  return message ? (explanationOf(message) ?? message) : inWords("models.unknown");
}

/** Explains any error that was thrown while a provider was called. */
export function friendlyFailure(error: unknown): string {
  const own = ownReportOf(error);
  if (own) return failureInWords(own);
  if (!(error instanceof Error)) return friendlyError(String(error));
  return explanationOf(`${error.name}: ${error.message}`) ?? friendlyError(error.message);
}
