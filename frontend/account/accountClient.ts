import { headerText } from "../../shared/headerText.ts";
import { recordOf } from "../../shared/looseValues.ts";
import { serviceAddress } from "../shell/services.ts";

/** The account service's paths. */
export const API_CONFIG = {
  login: "/api/login",
  phoneLogin: "/api/phoneLogin",
  loginByToken: "/api/loginByToken",
  sendPhoneCode: "/api/sendPhoneCode",
  authToken: "/api/authToken",
  skillKey: "/api/skill/getSkillKey",
  checkEmployeeBinding: "/api/checkHavaEmployee",
  bindEmployee: "/api/bindEmployee",
  employeeContact: "/api/getEmployeeContact",
  modelConfig: "/api/modelConfig/get",
  modelConfigBind: "/api/modelConfig/bind",
  rechargeDetail: "/api/modelConfig/rechargeDetail",
  EXPERT_LIST_PATH: "/api/expert/list",
} as const;

/** Every answer of the account service. A call has succeeded only when `Result` is true. */
export interface AccountApiEnvelope<Data = unknown> {
  Result?: unknown;
  Data?: Data | null;
  MessageText?: unknown;
  [further: string]: unknown;
}

/** The account service recognises the signed-in user by these two values. */
export interface Credentials {
  tokenValue: string;
  loginName: string;
}

/** Query or form fields. They are sent in this order, and undefined ones are left out. */
type Fields = Record<string, string | undefined>;

export function hasAccountService(): boolean {
  return serviceAddress("account") !== undefined;
}

/** Throws where this installation has no account service, so that no request goes out. */
export function apiUrl(path: string, query: Fields = {}): string {
  const address = serviceAddress("account", path);
  if (!address) throw new Error("This installation has no account service");
  const search = String(encoded(query));
  return search ? `${address}?${search}` : address;
}

/** The credentials as fields of a request's query or form. */
export function authParams({ tokenValue, loginName }: Credentials) {
  return { TokenValue: tokenValue, LoginName: loginName };
}

export function authHeaders({ tokenValue, loginName }: Credentials) {
  return authParams({ tokenValue, loginName: headerText(loginName) });
}

interface AccountRequest {
  query?: Fields;
  /** With a form the request is a POST, otherwise a GET. */
  form?: Fields;
  headers?: Record<string, string>;
  signal?: AbortSignal;
}

/** Asks the account service straight from the page. The address may hold a password, so the browser caches nothing. */
export async function fetchFromAccountService(
  path: string,
  { query, form, headers, signal }: AccountRequest = {},
): Promise<Response> {
  return fetch(apiUrl(path, query), {
    cache: "no-store",
    credentials: "omit",
    signal,
    headers: { ...(form && { "Content-Type": "application/x-www-form-urlencoded" }), ...headers },
    ...(form && { method: "POST", body: String(encoded(form)) }),
  });
}

/** The service's answer, whatever its HTTP status; undefined when the request failed or the answer is no JSON. */
export async function askAccountService<Data>(
  path: string,
  request?: AccountRequest,
): Promise<AccountApiEnvelope<Data> | undefined> {
  try {
    return await envelopeOf<Data>(await fetchFromAccountService(path, request));
  } catch {
    return undefined;
  }
}

/** Rejects when the body is no JSON. */
export async function envelopeOf<Data>(response: Response): Promise<AccountApiEnvelope<Data>> {
  const body: unknown = await response.json();
  return recordOf(body);
}

function encoded(fields: Fields): URLSearchParams {
  return new URLSearchParams(
    Object.entries(fields).filter((field): field is [string, string] => field[1] !== undefined),
  );
}

/**
 * The address of an account's list of experts; without an account, of the list for everybody. Credentials go into the
 * request's headers (`authHeaders`), never into this address.
 */
export function expertListUrl(accountCode?: string): string {
  return apiUrl(API_CONFIG.EXPERT_LIST_PATH, { AccountCode: accountCode || undefined });
}
