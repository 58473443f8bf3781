import type {
  JovAnswer,
  JovMail,
  JovMailRequest,
  JovOperation,
  JovRecordQuery,
} from "../../../shared/api/jov.ts";
import { asText, recordOf } from "../../../shared/looseValues.ts";
import type { Untrusted } from "../../api/handle.ts";
import { asTexts, givenNumber } from "../inputs.ts";
import { JovApiClient } from "./JovApiClient.ts";

type Call = (client: JovApiClient, payload: Record<string, unknown>) => Promise<JovAnswer>;

const OPERATIONS: Record<JovOperation, Call> = {
  sendMail: (client, mail) => client.sendMail(mail as unknown as JovMail),
  listSendRecords: (client, query) => client.listSendRecords(query as unknown as JovRecordQuery),
  getSendRecordDetail: (client, { id }) => client.getSendRecordDetail(asText(id)),
  getCreditInfo: (client) => client.getCreditInfo(),
  migrateCredit: (client, { creditCount }) => client.migrateCredit(Number(creditCount)),
  listCreditRecords: (client, { pageNum, pageSize }) =>
    client.listCreditRecords(givenNumber(pageNum) ?? 1, givenNumber(pageSize) ?? 10),
  queueInfo: (client) => client.getQueueInfo(),
  cancelAll: (client) => client.cancelAll(),
  cancel: (client, { ids }) => client.cancel(asTexts(ids)),
  resendAll: (client) => client.resendAll(),
  resend: (client, { ids }) => client.resend(asTexts(ids)),
  deleteRecords: (client, { ids }) => client.deleteRecords(asTexts(ids)),
  getServiceContact: (client) => client.getServiceContact(),
};

/** Passes the pages' requests on to the cloud mail service, in the name of the account that each request brings. */
export class JovMailOperationDispatcher {
  readonly #baseUrl: string | undefined;
  readonly #fetch: typeof fetch;

  constructor(baseUrl: string | undefined, fetchFrom: typeof fetch) {
    this.#baseUrl = baseUrl;
    this.#fetch = fetchFrom;
  }

  async execute({ operation, payload, auth }: Untrusted<JovMailRequest>): Promise<JovAnswer> {
    const given = recordOf(auth);
    const [tokenValue, loginName] = [asText(given.tokenValue).trim(), asText(given.loginName).trim()];
    if (!tokenValue || !loginName) throw new Error("未登录或缺少 Jov 鉴权信息");
    const name = asText(operation);
    if (!Object.hasOwn(OPERATIONS, name)) throw new Error(`不支持的 Jov 操作：${name}`);
    if (!this.#baseUrl) throw new Error("此版本未配置 Jov 云邮件服务");
    const client = new JovApiClient({ baseUrl: this.#baseUrl, tokenValue, loginName }, this.#fetch);
    return OPERATIONS[name as JovOperation](client, recordOf(payload));
  }
}
