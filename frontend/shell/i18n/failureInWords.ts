import { type FailureReport, inEnglish } from "../../../shared/failures/Failure.ts";
import { getLocale } from "./language.ts";

/** The message of a failure that the host has reported, in the user's language. */
export function failureInWords(report: FailureReport): string {
  return getLocale() === "zh-CN" ? report.message : inEnglish(report);
}
