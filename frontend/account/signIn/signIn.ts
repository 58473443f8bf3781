/*
 * Sends sign-in requests to the account service and brings an accepted user into the app. The
 * three ways to sign in share one path: `userOf` turns an accepted answer into an `AuthUser`, and
 * `enter` begins the sign-in and then fetches the skill key. If `userOf` gives nothing, `refusal`
 * picks the text for the user. `sendPhoneCode` signs nobody in, but reports its outcome in the
 * same form.
 */
import { textOf } from "../../../shared/looseValues.ts";
import { getTexts } from "../../shell/i18n/language.ts";
import { authErrorTexts } from "../../shell/i18n/texts/authErrors.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { type AccountApiEnvelope, API_CONFIG, askAccountService } from "../accountClient.ts";
import { type AuthUser, beginSignIn } from "../authStore.ts";
import { syncSkillKeyOnLogin } from "../skillKey.ts";
import { passwordLoginCredentialRepository } from "./PasswordLoginCredentialRepository.ts";

const log = createLogger("Auth");

/**
 * Used for a status that the service leaves out or sends empty.
 */
const NOT_ACTIVATED = "未开通";

/**
 * A refusal is a value, not an exception, and its `error` can be shown as it is.
 */
export type SignInResult = { success: true } | { success: false; error: string };

/** Where a sign-in comes from: through which sales representative, and from which computer. */
interface Origin {
  /** The sales representative's invite code. */
  webCode?: string;
  machineCode?: string;
}

/**
 * Keys of `authErrorTexts`, for a refusal that brings no message of its own.
 */
type Failure = "loginFailed" | "codeInvalid" | "tokenLoginFailed" | "codeSendFailed";
type Account = Record<string, unknown>;

export async function login(
  loginName: string,
  loginPassword: string,
  { webCode, machineCode }: Origin = {},
): Promise<SignInResult> {
  const query = { loginName, loginPassword, webCode, machineCode };
  const answer = await askAccountService<Account>(API_CONFIG.login, { query });
  const user = userOf(answer, webCode);
  if (!user) return refusal(answer, "loginFailed");
  // Saved after the service has accepted the password, so that a mistyped one does not replace a
  // working one. If saving fails, the user is still signed in and merely has to type the password
  // next time.
  await passwordLoginCredentialRepository
    .save({ username: loginName, password: loginPassword })
    .catch((error) => log.warn("保存登录凭据失败:", error));
  return enter(user);
}

export async function loginByPhone(
  phone: string,
  code: string,
  { webCode, machineCode }: Origin = {},
): Promise<SignInResult> {
  const query = { phone, code, webCode, machineCode };
  const answer = await askAccountService<Account>(API_CONFIG.phoneLogin, { query });
  const user = userOf(answer, webCode);
  // `userOf` reads no phone number from the answer, so the one used here is added.
  return user ? enter({ ...user, phone }) : refusal(answer, "codeInvalid");
}

/** Signs in with a token from elsewhere. No screen offers this yet. */
export async function loginByToken(token: string, webCode?: string): Promise<SignInResult> {
  const answer = await askAccountService<Account>(API_CONFIG.loginByToken, { query: { token, webCode } });
  const user = userOf(answer, webCode);
  return user ? enter(user) : refusal(answer, "tokenLoginFailed");
}

/** `captchaToken` proves a solved slider puzzle. */
export async function sendPhoneCode(phone: string, captchaToken: string): Promise<SignInResult> {
  const answer = await askAccountService(API_CONFIG.sendPhoneCode, { form: { phone, captchaToken } });
  return answer?.Result === true ? { success: true } : refusal(answer, "codeSendFailed");
}

function userOf(answer: AccountApiEnvelope<Account> | undefined, sentWebCode?: string): AuthUser | undefined {
  // `Result` must be exactly `true`; 1 or "true" counts as a refusal, and so does an accepted
  // answer without `Data`.
  if (answer?.Result !== true || !answer.Data) return undefined;
  const { Data } = answer;
  // The service may send codes as numbers, so every field is turned into text.
  const field = (name: string) => String(Data[name] ?? "");
  // The service's code wins over the one that was sent. If both are empty, the spread below adds
  // no `webCode` at all.
  const webCode = field("WebCode") || sentWebCode;
  // An account without a main account is its own: `AccountCode` 7 with no `MainAccountCode` gives
  // "7" for both.
  return {
    loginName: field("LoginName"),
    accountName: field("AccountName"),
    accountCode: field("AccountCode"),
    tokenValue: field("TokenValue"),
    ...(webCode && { webCode }),
    mainAccountCode: field("MainAccountCode") || field("AccountCode"),
    digitalHumanStatus: field("DigitalHumanStatus") || NOT_ACTIVATED,
    kbStatus: field("KbStatus") || NOT_ACTIVATED,
  };
}

async function enter(user: AuthUser): Promise<SignInResult> {
  const { accountCode, loginName, accountName, webCode, tokenValue } = user;
  // Logs whether there is a token, not the token itself.
  log.info("signed in", { accountCode, loginName, accountName, webCode, hasToken: tokenValue !== "" });
  // Must come before the skill key: `refreshSkillKey` drops a fetched key unless this account is
  // signed in by then.
  await beginSignIn(user);
  const { skillKey, reason } = await syncSkillKeyOnLogin(user);
  // A missing skill key does not undo the sign-in.
  if (!skillKey) log.warn("SkillKey 同步未完成:", reason);
  return { success: true };
}

function refusal(answer: AccountApiEnvelope | undefined, failure: Failure): SignInResult {
  const texts = getTexts(authErrorTexts);
  // Without an answer the network text is shown. Otherwise the service's own message goes first,
  // and the text for this kind of failure fills in when that is empty.
  return { success: false, error: answer ? textOf(answer.MessageText) || texts[failure] : texts.network };
}
