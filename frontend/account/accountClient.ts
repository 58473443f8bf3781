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

/** By these two the service knows who is signed in. */
export interface Credentials {
  tokenValue: string;
  loginName: string;
}

/** Sent in this order; what is undefined is left out. */
type Fields = Record<string, string | undefined>;

export function hasAccountService(): boolean {
  return serviceAddress("account") !== undefined;
}

/** Fails where this installation has no account service, so that nobody is asked. */
export function apiUrl(path: string, query: Fields = {}): string {
  const address = serviceAddress("account", path);
  if (!address) throw new Error("This installation has no account service");
  const search = String(encoded(query));
  return search ? `${address}?${search}` : address;
}

/** For a request's query or its form. */
export function authParams({ tokenValue, loginName }: Credentials) {
  return { TokenValue: tokenValue, LoginName: loginName };
}

export function authHeaders({ tokenValue, loginName }: Credentials) {
  return authParams({ tokenValue, loginName: headerText(loginName) });
}

interface AccountRequest {
  query?: Fields;
  /** Makes it a POST. */
  form?: Fields;
  headers?: Record<string, string>;
  signal?: AbortSignal;
}

/** Asks the service from the page. The address may hold a password, so the browser must keep nothing of it. */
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

/** The answer, whatever its HTTP status; nothing when there is none or it is no JSON. */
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

/** Fails for a body that is no JSON. */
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
 * Where the experts of an account are listed, or without one those for everybody. The credentials belong into the
 * request's headers (`authHeaders`), never into its address.
 */
export function expertListUrl(accountCode?: string): string {
  return apiUrl(API_CONFIG.EXPERT_LIST_PATH, { AccountCode: accountCode || undefined });
}
