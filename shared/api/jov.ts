import { type Nothing, route } from "./route.ts";

// Jov is the maker's cloud service that queues and delivers mail. Members with a capital letter have the names that the
// service gives them.

/** What the service answers. `Result` is false when it has refused the request. */
export interface JovAnswer<Data = unknown> {
  Result: boolean;
  Data?: Data | null;
  MessageText?: string;
}

export const JOV_STATUS = { pending: 0, delivered: 1, failed: 2, interrupted: 4 } as const;

export interface JovMail {
  Email: string;
  ReplyEmail?: string;
  Subject: string;
  /** The mail's text in HTML. */
  Content: string;
}

export interface JovRecordQuery {
  PageNum: number;
  PageSize: number;
  /** Finds only this exact address, not a part of one. */
  Email?: string;
  Status?: number;
  IsOpen?: number;
  /** Local times, "yyyy-MM-dd HH:mm:ss". */
  BeginTime?: string;
  EndTime?: string;
}

export interface JovSendRecord {
  Id: string | number;
  Email: string;
  SubjectContent?: string;
  Status: number;
  IsOpen: number;
  CreateTime?: string;
  SendTime?: string;
}

export interface JovRecordPage {
  List?: JovSendRecord[];
  Total?: number;
  PageNum?: number;
  PendingCount?: number;
  SuccessCount?: number;
  FailCount?: number;
  InterruptCount?: number;
  OpenCount?: number;
}

export interface JovCredit {
  CreditCount?: number;
  UsedCount?: number;
  AvailableCount?: number;
  /** Credit that the account has outside of this program. It can be spent only once it has been migrated. */
  ThirdPartyCredit?: number;
}

export interface JovMigration {
  BeforeCount?: number;
  AfterCount?: number;
}

export type JovOperation =
  | "sendMail"
  | "listSendRecords"
  | "getSendRecordDetail"
  | "getCreditInfo"
  | "migrateCredit"
  | "listCreditRecords"
  | "queueInfo"
  | "cancelAll"
  | "cancel"
  | "resendAll"
  | "resend"
  | "deleteRecords"
  | "getServiceContact";

export interface JovMailRequest {
  operation: JovOperation;
  payload?: object;
  /** The login of the signed-in cloud account. */
  auth: { tokenValue?: string; loginName?: string };
}

/** The host passes the service's answer on as it is. */
export const requestJov = route<JovMailRequest, JovAnswer>("POST", "/jov/request");

export interface JovSettings {
  default_reply_email: string | null;
}

export const readJovSettings = route<Nothing, JovSettings>("GET", "/jov/settings");
export const saveJovSettings = route<JovSettings, JovSettings>("PUT", "/jov/settings");
