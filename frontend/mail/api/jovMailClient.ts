import {
  type JovAnswer,
  type JovCredit,
  type JovMigration,
  type JovOperation,
  type JovRecordPage,
  type JovRecordQuery,
  readJovSettings,
  requestJov,
  saveJovSettings,
} from "../../../shared/api/jov.ts";
import { useAuthStore } from "../../account/authStore.ts";
import { callRoute } from "../../shell/api/localApi.ts";
import { callSlowRoute } from "./callSlowRoute.ts";

function ask<Data>(operation: JovOperation, payload?: object): Promise<JovAnswer<Data>> {
  const { tokenValue, loginName } = useAuthStore.getState().user ?? {};
  const request = { operation, payload, auth: { tokenValue, loginName } };
  return callSlowRoute(requestJov, request) as Promise<JovAnswer<Data>>;
}

/** The cloud mail service. Requests go through the host, in the name of the signed-in account. */
export const jovMailClient = {
  getCreditInfo: () => ask<JovCredit>("getCreditInfo"),
  migrateCredit: (creditCount: number) => ask<JovMigration>("migrateCredit", { creditCount }),
  listSendRecords: (query: JovRecordQuery) => ask<JovRecordPage>("listSendRecords", query),
  getSendRecordDetail: (id: string | number) => ask<Record<string, unknown>>("getSendRecordDetail", { id }),
  queueInfo: () => ask<Record<string, unknown>>("queueInfo"),
  cancelAll: () => ask("cancelAll"),
  resendAll: () => ask("resendAll"),
};

/** Returns the data of an answer. If the service has refused, throws its message or, if it gave none, `otherwise`. */
export function granted<Data>(
  { Result, Data, MessageText }: JovAnswer<Data>,
  otherwise: string,
): Data | undefined {
  if (!Result) throw new Error(MessageText || otherwise);
  return Data ?? undefined;
}

export const jovMailSettings = {
  get: () => callRoute(readJovSettings, {}),
  /** An empty text removes the stored address. */
  set: (email: string) => callRoute(saveJovSettings, { default_reply_email: email }),
};
