import { once } from "node:events";
import { createServer, type IncomingMessage } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";

type Json = Record<string, unknown>;

export interface JovRecord {
  Id: number;
  Email: string;
  SubjectContent: string;
  Status: number;
  IsOpen: number;
  CreateTime: string;
  SendTime?: string;
  ReplyEmail?: string;
  Content?: string;
}

const PREFIX = "/QuandorAutoBot/api/jov/";
const isText = (value: unknown) => typeof value === "string";
const isCount = (value: unknown) => Number.isInteger(value) && Number(value) > 0;
const isTime = (value: unknown) => /^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d$/.test(String(value));
const optional = (check: (value: unknown) => boolean) => (value: unknown) =>
  value === undefined || check(value);

/** The operations, each with the only fields that it takes. */
const FIELDS: Record<string, Record<string, (value: unknown) => boolean>> = {
  send: { Email: isText, ReplyEmail: optional(isText), Subject: isText, Content: isText },
  "send/queueInfo": {},
  "credit/info": {},
  "credit/migrate": { CreditCount: isCount },
  "sendRecord/list": {
    PageNum: isCount,
    PageSize: (size) => isCount(size) && Number(size) <= 50,
    Email: optional(isText),
    Status: optional((status) => [0, 1, 2, 4].includes(status as number)),
    IsOpen: optional((isOpen) => isOpen === 0 || isOpen === 1),
    BeginTime: optional(isTime),
    EndTime: optional(isTime),
  },
  "sendRecord/detail": { Id: isText },
  "sendRecord/cancelAll": {},
  "sendRecord/resendAll": {},
  "sendRecord/cancel": { Ids: (ids) => Array.isArray(ids) && ids.every(isText) },
};

/** The cloud mail service on 127.0.0.1. What the real one would not understand is listed in `refusals`. */
export class JovServer {
  /** Newest first. */
  readonly records: JovRecord[] = [];
  readonly credit = { CreditCount: 1000, UsedCount: 0, ThirdPartyCredit: 300 };
  readonly requests: { operation: string; body: Json }[] = [];
  readonly refusals: string[] = [];
  /** By operation: its next request gets this HTTP status, at once or later, or is refused with these words. */
  readonly failOnce = new Map<string, number | Promise<number> | string>();
  readonly #isSignedIn: (loginName: string, token: string) => boolean;
  readonly #server = createServer(async (request, response) => {
    const content = await text(request).catch(() => undefined);
    // A caller that is stopped in the middle of his request has not asked.
    if (content === undefined) return;
    const answer = await this.#answer(request, content);
    if (typeof answer === "number") response.writeHead(answer).end();
    else response.writeHead(200, { "content-type": "application/json" }).end(JSON.stringify(answer));
  });

  private constructor(isSignedIn: (loginName: string, token: string) => boolean) {
    this.#isSignedIn = isSignedIn;
  }

  static async start(isSignedIn: (loginName: string, token: string) => boolean): Promise<JovServer> {
    const jov = new JovServer(isSignedIn);
    await once(jov.#server.listen(0, "127.0.0.1"), "listening");
    return jov;
  }

  get url(): string {
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}/QuandorAutoBot`;
  }

  async stop(): Promise<void> {
    const closed = once(this.#server.close(), "close");
    this.#server.closeAllConnections();
    await closed;
  }

  #answer({ method, url = "", headers }: IncomingMessage, content: string): Json | number | Promise<number> {
    const operation = url.startsWith(PREFIX) ? url.slice(PREFIX.length) : "";
    const fields = FIELDS[operation];
    const refuse = (reason: string, status: number) => {
      this.refusals.push(`${method} ${url}: ${reason}`);
      return status;
    };
    if (method !== "POST" || !fields) return refuse("no such operation", 404);
    if (headers["content-type"] !== "application/json" || !content) return refuse("no JSON", 415);
    const body: Json = JSON.parse(content);
    const wrong = Object.keys({ ...fields, ...body }).find((name) => !fields[name]?.(body[name]));
    if (wrong) return refuse(`${wrong} in ${content}`, 400);
    this.requests.push({ operation, body });
    const signedIn = this.#isSignedIn(String(headers.loginname), String(headers.tokenvalue));
    const failure = this.failOnce.get(operation) ?? (signedIn ? undefined : "登录已失效");
    this.failOnce.delete(operation);
    if (typeof failure === "number" || failure instanceof Promise) return failure;
    return failure
      ? { Result: false, MessageText: failure }
      : { Result: true, Data: this.#do(operation, body) };
  }

  #do(operation: string, body: Json): unknown {
    const { records, credit } = this;
    const change = (from: number[], to: number, among = records) => {
      for (const record of among) if (from.includes(record.Status)) record.Status = to;
    };
    switch (operation) {
      case "send": {
        const { Subject, ...mail } = body as { Email: string; Subject: string };
        const queued = { Id: 9000 + ++credit.UsedCount, Status: 0 };
        const CreateTime = new Date().toLocaleString("sv");
        records.unshift({ ...mail, ...queued, SubjectContent: Subject, IsOpen: 0, CreateTime });
        return queued;
      }
      case "send/queueInfo":
        return { WaitingCount: records.filter(({ Status }) => Status === 0).length };
      case "credit/info":
        return { ...credit, AvailableCount: credit.CreditCount - credit.UsedCount };
      case "credit/migrate": {
        const BeforeCount = credit.CreditCount;
        credit.CreditCount += Number(body.CreditCount);
        credit.ThirdPartyCredit -= Number(body.CreditCount);
        return { BeforeCount, AfterCount: credit.CreditCount };
      }
      case "sendRecord/list":
        return this.#page(body);
      case "sendRecord/detail":
        return records.find(({ Id }) => String(Id) === body.Id);
      case "sendRecord/cancel":
        return change(
          [0],
          4,
          records.filter(({ Id }) => (body.Ids as string[]).includes(String(Id))),
        );
      case "sendRecord/cancelAll":
        return change([0], 4);
      default:
        return change([2, 4], 0);
    }
  }

  #page({ PageNum, PageSize, BeginTime = "0", EndTime = "9", ...filters }: Json): Json {
    const matches = this.records.filter(
      (record) =>
        Object.entries(filters).every(([name, value]) => record[name as keyof JovRecord] === value) &&
        record.CreateTime >= String(BeginTime) &&
        record.CreateTime <= String(EndTime),
    );
    const count = (status: number) => matches.filter(({ Status }) => Status === status).length;
    const end = Number(PageNum) * Number(PageSize);
    return {
      List: matches.slice(end - Number(PageSize), end).map(({ Content, ReplyEmail, ...listed }) => listed),
      Total: matches.length,
      PageNum,
      PendingCount: count(0),
      SuccessCount: count(1),
      FailCount: count(2),
      InterruptCount: count(4),
      OpenCount: matches.filter(({ IsOpen }) => IsOpen).length,
    };
  }
}
