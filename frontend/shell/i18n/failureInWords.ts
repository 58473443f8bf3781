import { type FailureReport, inEnglish } from "../../../shared/failures/Failure.ts";
import { getLocale } from "./language.ts";

/** What the host reports, in the user's language. */
export function failureInWords(report: FailureReport): string {
  return getLocale() === "zh-CN" ? report.message : inEnglish(report);
}
