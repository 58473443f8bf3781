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

/** The cloud mail service, through the host, in the name of whoever is signed in. */
export const jovMailClient = {
  getCreditInfo: () => ask<JovCredit>("getCreditInfo"),
  migrateCredit: (creditCount: number) => ask<JovMigration>("migrateCredit", { creditCount }),
  listSendRecords: (query: JovRecordQuery) => ask<JovRecordPage>("listSendRecords", query),
  getSendRecordDetail: (id: string | number) => ask<Record<string, unknown>>("getSendRecordDetail", { id }),
  queueInfo: () => ask<Record<string, unknown>>("queueInfo"),
  cancelAll: () => ask("cancelAll"),
  resendAll: () => ask("resendAll"),
};

/** Turns the service's refusal into a failure: with its words, or else with these. */
export function granted<Data>(
  { Result, Data, MessageText }: JovAnswer<Data>,
  otherwise: string,
): Data | undefined {
  if (!Result) throw new Error(MessageText || otherwise);
  return Data ?? undefined;
}

export const jovMailSettings = {
  get: () => callRoute(readJovSettings, {}),
  /** The empty text clears it. */
  set: (email: string) => callRoute(saveJovSettings, { default_reply_email: email }),
};
