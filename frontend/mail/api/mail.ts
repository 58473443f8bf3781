import * as api from "../../../shared/api/mail.ts";
import type {
  MailAccountInput,
  MailMessageKey,
  MailPreferences,
  MailProtocol,
  MailSearchInput,
  MailSendInput,
} from "../../../shared/mail.ts";
import { LocalApiRequestScheduler } from "../../shell/api/LocalApiRequestScheduler.ts";
import { callRoute } from "../../shell/api/localApi.ts";
import { callSlowRoute } from "./callSlowRoute.ts";

/**
 * How many requests of one account may run at once. Lists that may come from the cache have a lane of their own, so
 * that they don't wait for the mail server.
 */
const PLACES = { server: 1, cache: 2 };

const lanes = new Map<string, LocalApiRequestScheduler>();

/**
 * Makes the requests of an account wait for each other. So a mail server that doesn't answer cannot use up all
 * connections to the host.
 */
function callsOf(accountId = "", lane: keyof typeof PLACES = "server"): typeof callSlowRoute {
  const key = `${lane}:${accountId}`;
  const scheduler = lanes.get(key) ?? new LocalApiRequestScheduler(PLACES[lane], PLACES[lane]);
  lanes.set(key, scheduler);
  return (route, input) => scheduler.schedule("normal", () => callSlowRoute(route, input));
}

/** Picks the fields that identify a message, so that the rest of it isn't sent to the host. */
function keyOf({ accountId, mailbox, uid, uidValidity }: MailMessageKey): MailMessageKey {
  return { accountId, mailbox, uid, uidValidity };
}

/** The host's mail routes. */
export const mail = {
  providers: () => callRoute(api.listMailProviders, {}),
  accounts: {
    list: () => callRoute(api.listMailAccounts, {}),
    get: (id: string) => callRoute(api.readMailAccount, { id }),
    save: (input: MailAccountInput) => callRoute(api.saveMailAccount, input),
    remove: (id: string) => callRoute(api.deleteMailAccount, { id }),
    test: (id: string, protocol: MailProtocol = "both") => callsOf(id)(api.testMailAccount, { id, protocol }),
    mailboxes: (id: string) => callsOf(id)(api.listMailboxes, { id }),
    sentMailbox: (id: string) => callsOf(id)(api.findSentMailbox, { id }),
  },
  messages: {
    list: (input: MailSearchInput = {}, force = false) =>
      force
        ? callsOf(input.accountId)(api.listMessages, { ...input, force: "1" })
        : callsOf(input.accountId, "cache")(api.listMessages, input),
    get: (message: MailMessageKey) => callsOf(message.accountId)(api.readMessage, keyOf(message)),
    read: (message: MailMessageKey, read: boolean) =>
      callsOf(message.accountId)(api.markMessage, { ...keyOf(message), read }),
    move: (message: MailMessageKey, toMailbox: string) =>
      callsOf(message.accountId)(api.moveMessage, { ...keyOf(message), toMailbox }),
    remove: (message: MailMessageKey) => callsOf(message.accountId)(api.deleteMessage, keyOf(message)),
  },
  send: (input: MailSendInput) => callSlowRoute(api.sendMail, input),
  preferences: {
    get: () => callRoute(api.readMailPreferences, {}),
    save: (input: Partial<MailPreferences>) => callRoute(api.saveMailPreferences, input),
  },
  migration: {
    status: () => callRoute(api.readMailMigration, {}),
    import: () => callRoute(api.importLegacyAccounts, {}),
  },
};
