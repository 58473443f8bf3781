/*
 * Asks the account service about a user's advisor: whether one is bound, binding one, and his
 * contact details. The functions share one pattern: send the request, check `Result`, and turn the
 * loosely typed answer into an `Outcome`. Refusals and missing answers pass through `failure`, so
 * callers get a text they can show.
 */
import { isRecord } from "../../../shared/isRecord.ts";
import { textOf } from "../../../shared/looseValues.ts";
import { getTexts } from "../../shell/i18n/language.ts";
import { advisorTexts } from "../../shell/i18n/texts/advisor.ts";
import { authErrorTexts } from "../../shell/i18n/texts/authErrors.ts";
import { type AccountApiEnvelope, API_CONFIG, askAccountService, authParams } from "../accountClient.ts";
import type { AuthUser } from "../authStore.ts";

export interface AdvisorContact {
  name: string;
  /** "男", "女", or whatever else the service has. */
  sex: string;
  /**
   * Converted with `String`, so a number such as 138 becomes "138", and null or a missing value
   * becomes "".
   */
  mobile: string;
  wechat: string;
  qrCodeUrl: string;
}

/**
 * Callers must test `success` before they can read the other fields. `Outcome<never>` leaves just
 * the failure case, which is why `failure` fits each function's return type.
 */
type Outcome<Found> = ({ success: true } & Found) | { success: false; error: string };

export async function checkEmployeeBinding(
  user: AuthUser,
): Promise<Outcome<{ bound: boolean; webCode?: string }>> {
  const answer = await askAccountService(API_CONFIG.checkEmployeeBinding, { query: authParams(user) });
  if (answer?.Result === true && answer.BindingStatus === 0) return { success: true, bound: false };
  // Only status 0 means unbound and only 1 means bound. Another status, such as 2, is a failure
  // and is not mistaken for an unbound account.
  if (answer?.Result !== true || answer.BindingStatus !== 1) return failure(answer, "checkBindingFailed");
  const codesIn = (place: unknown) =>
    isRecord(place) ? [place.WebCode, place.webCode, place.MCode, place.mCode] : [];
  // The first non-empty code wins: the answer's top level, then its `Data`, then the code saved
  // with the user. With `WebCode` "" and `Data.MCode` 812 the result is "812".
  const code = [...codesIn(answer), ...codesIn(answer.Data), user.webCode].find(Boolean);
  return { success: true, bound: true, ...(code !== undefined && { webCode: String(code) }) };
}

export async function bindEmployee(user: AuthUser, webCode: string): Promise<Outcome<object>> {
  const answer = await askAccountService(API_CONFIG.bindEmployee, { form: { ...authParams(user), webCode } });
  return answer?.Result === true ? { success: true } : failure(answer, "bindFailed");
}

export async function getEmployeeContact(mCode: string): Promise<Outcome<{ data: AdvisorContact }>> {
  // The current time in `_t` gives each request a different address, so a cached answer to an
  // earlier one doesn't match.
  const answer = await askAccountService(API_CONFIG.employeeContact, {
    query: { mCode, _t: String(Date.now()) },
  });
  if (answer?.Result !== true || !isRecord(answer.Data)) return failure(answer, "contactUnavailable");
  const { Name, Sex, Mobile, Wechat, QrCodeUrl } = answer.Data;
  const data = {
    name: textOf(Name),
    sex: textOf(Sex),
    mobile: String(Mobile ?? ""),
    wechat: String(Wechat ?? ""),
    qrCodeUrl: textOf(QrCodeUrl),
  };
  return { success: true, data };
}

/**
 * No answer at all counts as a network error. Otherwise the service's own message comes first, and
 * `fallback` is used when that is empty.
 */
function failure(
  answer: AccountApiEnvelope | undefined,
  fallback: "checkBindingFailed" | "bindFailed" | "contactUnavailable",
): Outcome<never> {
  const error = answer
    ? textOf(answer.MessageText) || getTexts(advisorTexts)[fallback]
    : getTexts(authErrorTexts).network;
  return { success: false, error };
}
