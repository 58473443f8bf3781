import { headerText } from "../../../shared/headerText.ts";
import { isRecord } from "../../../shared/isRecord.ts";
import { textOf } from "../../../shared/looseValues.ts";
import type { EnterpriseProvisioningState } from "../../settings/providers/hostedService.ts";
import { proxyFetch } from "../../shell/api/proxyFetch.ts";
import { format, getI18n } from "../../shell/i18n/language.ts";
import { type AccountApiEnvelope, API_CONFIG, apiUrl, authHeaders, envelopeOf } from "../accountClient.ts";
import type { AuthUser } from "../authStore.ts";
import { normalizeEnterpriseConfig } from "./enterpriseConfig.ts";
import { retryDelay } from "./retryAfter.ts";

/**
 * The service has no error codes for an ended sign-in and for an account without hosted models, only these wordings.
 * They differ from those in `AuthResponsePolicy`.
 */
const SIGN_IN_ENDED = /登录.*(失效|过期)|token.*(失效|过期|无效)|鉴权失效/i;
const NOT_PROVISIONED = /未开通|未配置模型|无模型配置|未找到令牌信息/;

/** What the account service says about the account's hosted models. Never fails. */
export async function readModelConfig(
  user: AuthUser,
  signal: AbortSignal,
): Promise<EnterpriseProvisioningState> {
  const { serviceUnavailable, loginNameRefused } = getI18n().runtime.enterpriseModel;
  const { mainAccountCode, loginName } = user;
  try {
    const address = apiUrl(API_CONFIG.modelConfig, { MainAccountCode: mainAccountCode });
    const response = await proxyFetch(address, { headers: authHeaders(user), signal });
    const state = await stateIn(response);
    const isRefused = state.status === "authentication-required" || response.status === 400;
    // The service may refuse a name with Chinese characters just because it was sent in a header. So a refusal does not
    // prove that the sign-in has ended. Only `checkAuth` can tell: it sends the name in the address.
    return isRefused && headerText(loginName) !== loginName
      ? { status: "failed", message: format(loginNameRefused, { name: loginName }) }
      : state;
  } catch {
    return { status: "failed", message: serviceUnavailable };
  }
}

async function stateIn(response: Response): Promise<EnterpriseProvisioningState> {
  const { serviceUnavailable, queryTooFrequent } = getI18n().runtime.enterpriseModel;
  const { ok, status: httpStatus, headers } = response;
  if (ok) return classify(await envelopeOf(response));
  if (httpStatus === 401 || httpStatus === 403) return { status: "authentication-required" };
  if (httpStatus !== 429) return { status: "failed", message: serviceUnavailable, httpStatus };
  const retryAfterMs = retryDelay(headers.get("Retry-After"));
  return { status: "failed", message: queryTooFrequent, httpStatus, retryAfterMs };
}

function classify({ Result, Data, MessageText }: AccountApiEnvelope): EnterpriseProvisioningState {
  const config = Result === true && normalizeEnterpriseConfig(Data);
  if (config) return { status: "configured", config };
  const { notProvisioned, configIncomplete } = getI18n().runtime.enterpriseModel;
  const message = textOf(MessageText);
  if (SIGN_IN_ENDED.test(message)) return { status: "authentication-required" };
  const hasNoModels = isRecord(Data) && Array.isArray(Data.Models) && Data.Models.length === 0;
  if ((Result === true && (Data === null || hasNoModels)) || NOT_PROVISIONED.test(message)) {
    return { status: "not-provisioned", message: message || notProvisioned };
  }
  return { status: "failed", message: message || configIncomplete };
}

/** Gives the account a key that was installed with the program. Returns the reason for the user if that fails. */
export async function bindTokenKey(
  user: AuthUser,
  TokenKey: string,
  signal: AbortSignal,
): Promise<string | undefined> {
  const { bindFailed } = getI18n().runtime.enterpriseModel;
  try {
    const response = await proxyFetch(apiUrl(API_CONFIG.modelConfigBind), {
      method: "POST",
      headers: { "Content-Type": "application/json", ...authHeaders(user) },
      body: JSON.stringify({ MainAccountCode: user.mainAccountCode, TokenKey }),
      signal,
    });
    const { Result, MessageText } = await envelopeOf(response);
    return response.ok && Result === true ? undefined : textOf(MessageText) || bindFailed;
  } catch {
    return bindFailed;
  }
}
