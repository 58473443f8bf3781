/*
 * Sends the stored sign-in to the account service and sorts the outcome into an AuthCheckResult.
 * The wording of a successful response is judged by AuthResponsePolicy; HTTP errors, timeouts and
 * network failures are classified here, as reasons that do not end the sign-in.
 */
import { format, getTexts } from "../../shell/i18n/language.ts";
import { authErrorTexts } from "../../shell/i18n/texts/authErrors.ts";
import { API_CONFIG, authParams, envelopeOf, fetchFromAccountService } from "../accountClient.ts";
import { useAuthStore } from "../authStore.ts";
import { type AuthCheckResult, AuthResponsePolicy } from "./AuthResponsePolicy.ts";

const AUTH_CHECK_TIMEOUT_MS = 8000;

/** Asks the service whether the current sign-in still holds. Never fails. */
export async function checkAuth(timeoutMs = AUTH_CHECK_TIMEOUT_MS): Promise<AuthCheckResult> {
  const texts = getTexts(authErrorTexts);
  const { user } = useAuthStore.getState();
  // Without a token or login name no request is made. The reason "kicked" makes the guard sign the
  // user out.
  if (!user?.tokenValue || !user.loginName)
    return { valid: false, reason: "kicked", message: texts.sessionExpired };
  // Created outside the try block so that the catch can tell a timeout from other failures.
  const signal = AbortSignal.timeout(timeoutMs);
  try {
    const response = await fetchFromAccountService(API_CONFIG.authToken, {
      query: authParams(user),
      headers: { Accept: "application/json" },
      signal,
    });
    if (response.ok) return AuthResponsePolicy.evaluate(await envelopeOf(response));
    const message = format(texts.authServiceHttp, { status: response.status });
    return { valid: false, reason: "server_error", message };
  } catch {
    const message = signal.aborted ? texts.authTimeout : texts.networkUnavailable;
    return { valid: false, reason: "network_error", message };
  }
}
