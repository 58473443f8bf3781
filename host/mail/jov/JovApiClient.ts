import type {
  JovAnswer,
  JovCredit,
  JovMail,
  JovMigration,
  JovRecordPage,
  JovRecordQuery,
} from "../../../shared/api/jov.ts";
import { Failure } from "../../../shared/failures/Failure.ts";
import { headerText } from "../../../shared/headerText.ts";
import type { CloudServiceAccess } from "../../../shared/run.ts";

const SEND_TIMEOUT_MS = 90_000;
const CREDIT_TIMEOUT_MS = 30_000;

const NEVER_REACHED =
  /^(ENOTFOUND|EAI_AGAIN|ECONNREFUSED|E(HOST|NET)UNREACH|UND_ERR_CONNECT_TIMEOUT)$|CERT|VERIFY/;

/**
 * The client of the cloud mail service, for one signed-in account. It never repeats a request, because the mail may
 * already have been queued.
 */
export class JovApiClient {
  readonly #access: CloudServiceAccess;
  readonly #fetch: typeof fetch;

  constructor(access: CloudServiceAccess, fetchFrom: typeof fetch) {
    this.#access = access;
    this.#fetch = fetchFrom;
  }

  sendMail(mail: JovMail): Promise<JovAnswer<{ Id?: string | number; Status?: number }>> {
    return this.#post("/api/jov/send", mail, SEND_TIMEOUT_MS);
  }

  listSendRecords(query: JovRecordQuery): Promise<JovAnswer<JovRecordPage>> {
    return this.#post("/api/jov/sendRecord/list", query);
  }

  getSendRecordDetail(id: string): Promise<JovAnswer> {
    return this.#post("/api/jov/sendRecord/detail", { Id: id });
  }

  getCreditInfo(): Promise<JovAnswer<JovCredit>> {
    return this.#post("/api/jov/credit/info");
  }

  migrateCredit(creditCount: number): Promise<JovAnswer<JovMigration>> {
    return this.#post("/api/jov/credit/migrate", { CreditCount: creditCount });
  }

  listCreditRecords(pageNum: number, pageSize: number): Promise<JovAnswer> {
    return this.#post("/api/jov/credit/record/list", { PageNum: pageNum, PageSize: pageSize });
  }

  getQueueInfo(): Promise<JovAnswer> {
    return this.#post("/api/jov/send/queueInfo");
  }

  cancelAll(): Promise<JovAnswer> {
    return this.#post("/api/jov/sendRecord/cancelAll");
  }

  cancel(ids: string[]): Promise<JovAnswer> {
    return this.#post("/api/jov/sendRecord/cancel", { Ids: ids });
  }

  resendAll(): Promise<JovAnswer> {
    return this.#post("/api/jov/sendRecord/resendAll");
  }

  resend(ids: string[]): Promise<JovAnswer> {
    return this.#post("/api/jov/sendRecord/resend", { Ids: ids });
  }

  deleteRecords(ids: string[]): Promise<JovAnswer> {
    return this.#post("/api/jov/sendRecord/delete", { Ids: ids });
  }

  getServiceContact(): Promise<JovAnswer> {
    return this.#post("/api/jov/customerService/info");
  }

  async #post<Data>(
    path: string,
    body: object = {},
    timeoutMs = CREDIT_TIMEOUT_MS,
  ): Promise<JovAnswer<Data>> {
    const { baseUrl, tokenValue, loginName } = this.#access;
    const response = await this.#fetch(baseUrl.replace(/\/+$/, "") + path, {
      method: "POST",
      headers: {
        "Content-Type": "application/json",
        TokenValue: tokenValue,
        LoginName: headerText(loginName),
      },
      body: JSON.stringify(body),
      signal: AbortSignal.timeout(timeoutMs),
    }).catch((cause) => {
      throw new Failure("mail.cloudSilent", {}, { cause });
    });
    if (response.ok) return (await response.json()) as JovAnswer<Data>;
    await response.body?.cancel();
    const { status } = response;
    throw Object.assign(new Error(`Jov request failed with HTTP ${status}`), { status });
  }
}

/** Whether the service may have carried out a failed request. Not if it was never reached, or if it refused. */
export function mayBeDone(failure: unknown): boolean {
  const { status = 500, cause } = Object(failure);
  return status >= 500 && !NEVER_REACHED.test(cause?.cause?.code);
}
