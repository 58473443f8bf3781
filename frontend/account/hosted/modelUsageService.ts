/*
 * Fetches the balance, the calls and the recharges of a hosted key and turns loosely typed answers
 * into records with defaults. The token service gets the key as a bearer token, the account
 * service the headers of the sign-in. Both ways lead through `ask`, which gives failures of the
 * network, the status or the parser a text for the user. After that each method checks the mark of
 * success in its own kind of answer.
 */
import { isRecord } from "../../../shared/isRecord.ts";
import { recordsIn, textOf } from "../../../shared/looseValues.ts";
import type { EnterpriseUsageSummary } from "../../../shared/providers.ts";
import { proxyFetch } from "../../shell/api/proxyFetch.ts";
import { getTexts } from "../../shell/i18n/language.ts";
import { hostedUsageTexts } from "../../shell/i18n/texts/hostedUsage.ts";
import { serviceAddress } from "../../shell/services.ts";
import { API_CONFIG, apiUrl, authHeaders, type Credentials, envelopeOf } from "../accountClient.ts";
import { parseRetryAfter } from "./retryAfter.ts";

/** One call of a hosted model. */
export interface ModelUsageRecord {
  /**
   * 0 if the service gave none, so several calls may share it.
   */
  id: number;
  /** Seconds since the epoch. */
  createdAt: number;
  modelName: string;
  quota: number;
  promptTokens: number;
  completionTokens: number;
  cacheTokens: number;
  useTime: number;
}

/** One change of the account's quota. */
export interface ModelRechargeRecord {
  changeQuota: number;
  oldQuota: number;
  newQuota: number;
  changeType: string;
  /** The time as the service wrote it, not parsed. */
  createdAt: string;
}

interface ModelRechargePage {
  /** How many records the service has in all, not only on this page. */
  total: number;
  records: ModelRechargeRecord[];
}

/**
 * The sign-in may be incomplete here; `getRechargePage` rejects it if `tokenValue` or `loginName`
 * is missing.
 */
interface RechargeQuery extends Partial<Credentials> {
  tokenKey?: string;
  pageSize?: number;
}

/** The service answered with a failure status. */
export class ModelUsageRequestError extends Error {
  override readonly name = "ModelUsageRequestError";
  readonly status: number;
  /**
   * Filled only for status 429, from the `Retry-After` header.
   */
  readonly retryAfterMs: number | undefined;

  constructor(message: string, status: number, retryAfterMs?: number) {
    super(message);
    this.status = status;
    this.retryAfterMs = retryAfterMs;
  }
}

export function hasTokenService(): boolean {
  return serviceAddress("token") !== undefined;
}

/**
 * Balance, model calls and recharges of the hosted models. Each method sends one request, and rejects with a message
 * for the user.
 */
export const modelUsageService = {
  async getSummary(token: string): Promise<EnterpriseUsageSummary> {
    const texts = getTexts(hostedUsageTexts);
    const { code, data, message } = await askTokenService(
      "/api/usage/token/",
      token,
      texts.queryBalanceFailed,
    );
    // This answer marks success with `code: true`, the list of calls with `success: true`, so the
    // two need separate checks.
    if (code !== true || !isRecord(data)) throw new Error(textOf(message) || texts.queryBalanceFailed);
    return {
      name: textOf(data.name) || texts.hostedServiceName,
      totalAvailable: numberOf(data.total_available),
      totalGranted: numberOf(data.total_granted),
      totalUsed: numberOf(data.total_used),
      expiresAt: numberOf(data.expires_at),
      unlimitedQuota: data.unlimited_quota === true,
    };
  },

  async getRecords(token: string): Promise<ModelUsageRecord[]> {
    const texts = getTexts(hostedUsageTexts);
    const { success, data, message } = await askTokenService("/api/log/token", token, texts.queryBillFailed);
    if (success !== true) throw new Error(textOf(message) || texts.queryBillFailed);
    return recordsIn(data).map((line) => ({
      id: numberOf(line.id),
      createdAt: numberOf(line.created_at),
      modelName: textOf(line.model_name) || texts.unknownModel,
      quota: numberOf(line.quota),
      promptTokens: numberOf(line.prompt_tokens),
      completionTokens: numberOf(line.completion_tokens),
      cacheTokens: cacheTokensOf(line.other),
      useTime: numberOf(line.use_time),
    }));
  },

  /** Reads only the first page of the recharge records; no screen shows more. */
  async getRechargePage({
    tokenValue,
    loginName,
    tokenKey,
    pageSize = 30,
  }: RechargeQuery): Promise<ModelRechargePage> {
    const texts = getTexts(hostedUsageTexts);
    // Fails before a request is sent, with a text that names the sign-in as the reason.
    if (!tokenValue || !loginName) throw new Error(texts.loginMissing);
    const query = { PageNum: "1", PageSize: String(pageSize), TokenKey: tokenKey || undefined };
    const headers = authHeaders({ tokenValue, loginName });
    const answer = await ask(apiUrl(API_CONFIG.rechargeDetail, query), headers, texts.queryRechargeFailed);
    // The service answers either with `Result` and `Data`, or with `code` and `data`.
    const { Result, Data, MessageText, code, data, msg } = answer;
    // Brings the second form into the shape of the first, so that the code below has to know only
    // `Total` and `List`.
    const page = Data ?? (isRecord(data) ? { Total: data.total, List: data.list } : undefined);
    // A page alone proves nothing: `{ code: 500, data: { total: 3 } }` has one and is still a
    // failure.
    if (!isRecord(page) || !(Result === true || code === 0 || code === 200)) {
      throw new Error(textOf(MessageText) || textOf(msg) || texts.queryRechargeFailed);
    }
    // Unlike the other numbers, a bad total does not become 0, which would look like an account
    // without recharges. A missing one gives NaN and is refused, as is -1.
    const total = Number(page.Total);
    if (!Number.isFinite(total) || total < 0) throw new Error(texts.invalidRechargeTotal);
    const records = recordsIn(page.List).map((line) => ({
      changeQuota: numberOf(line.ChangeQuota),
      oldQuota: numberOf(line.OldQuota),
      newQuota: numberOf(line.NewQuota),
      changeType: textOf(line.ChangeType) || "Unknown",
      createdAt: textOf(line.CreateTime) || "—",
    }));
    return { total, records };
  },

  // Uses `this`, as does `getRechargeTotal`, so both have to be called on `modelUsageService` and
  // not as detached functions.
  async getRechargeRecords(query: RechargeQuery): Promise<ModelRechargeRecord[]> {
    return (await this.getRechargePage(query)).records;
  },

  // The total counts all records whatever the page size, so a page of one is enough. It overrides
  // a `pageSize` in the query.
  async getRechargeTotal(query: RechargeQuery): Promise<number> {
    return (await this.getRechargePage({ ...query, pageSize: 1 })).total;
  },
};

async function askTokenService(path: string, token: string, failure: string) {
  const address = serviceAddress("token", path);
  if (!address) throw new Error(failure);
  return ask(address, { Authorization: `Bearer ${token}` }, failure);
}

/** If the request fails, the user sees `failure`: what the network or the JSON parser says means nothing to him. */
async function ask(address: string, headers: Record<string, string>, failure: string) {
  // Keeps the original error as `cause` for whoever inspects it. The return type `never` lets
  // `catch(fail)` keep the type of the awaited value.
  const fail = (cause: unknown): never => {
    throw new Error(failure, { cause });
  };
  const response = await proxyFetch(address, { headers }).catch(fail);
  // Stands outside both `catch` calls, so that a `ModelUsageRequestError` reaches the caller with
  // its status and delay.
  assertResponseOk(response, failure);
  return envelopeOf(response).catch(fail);
}

function assertResponseOk({ ok, status, headers }: Response, failure: string): void {
  if (ok) return;
  if (status !== 429) throw new ModelUsageRequestError(failure, status);
  const { tooManyRequests } = getTexts(hostedUsageTexts);
  throw new ModelUsageRequestError(tooManyRequests, status, parseRetryAfter(headers.get("Retry-After")));
}

/**
 * Accepts numbers in text form, such as `"12"`; what is missing or not a number becomes 0.
 */
function numberOf(value: unknown): number {
  return Number(value) || 0;
}

/**
 * `other` is JSON inside a text field: `{"cache_tokens":12}` gives 12. No text is read as `{}` and
 * gives 0, and a broken `{` ends in the `catch`, so one bad line does not spoil the list.
 */
function cacheTokensOf(other: unknown): number {
  try {
    return numberOf(JSON.parse(textOf(other) || "{}").cache_tokens);
  } catch {
    return 0;
  }
}
