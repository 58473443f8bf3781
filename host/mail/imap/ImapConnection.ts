import type { Socket } from "node:net";
import { setTimeout as delay } from "node:timers/promises";
import type { FetchMessageObject, FetchQueryObject, ImapFlow, ImapFlowError, MailboxObject } from "imapflow";
import { Failure } from "../../../shared/failures/Failure.ts";
import type { MailMessageKey } from "../../../shared/mail.ts";
import { trustSystemCertificates } from "../../network/systemCertificates.ts";
import { type MailLogin, SERVER_TIMEOUTS } from "../accounts/MailLogin.ts";

/** Above the largest fetch of the gateway. */
const MAX_LITERAL_BYTES = 55 * 2 ** 20;

/** A server without an index reads every message of a mailbox for one search, and says nothing meanwhile. */
const SEARCH_SILENCE_MS = 5 * 60_000;

/** Of a server that is asked for nothing. */
const ANSWER_MS = 4000;

export const BY_UID = { uid: true };

export type FetchedMessage = FetchMessageObject & Pick<MailMessageKey, "uidValidity">;

/** One client, logged in. */
export class ImapConnection {
  readonly client: ImapFlow;
  /** The client answers most refusals with a bare `false`, and tells the reason to its logger alone. */
  #refusal: Error | undefined;

  constructor(Client: typeof ImapFlow, { account, credential }: MailLogin) {
    const { host, port, security, username: user, rejectUnauthorized } = account.imap;
    const ignore = () => {};
    const keepRefusal = ({ err }: { err?: Error }) => {
      this.#refusal = err ?? this.#refusal;
    };
    const logger = {
      debug: ignore,
      info: ignore,
      warn: keepRefusal,
      error: keepRefusal,
      isLevelEnabled: (level: string) => level === "warn" || level === "error",
    };
    trustSystemCertificates();
    this.client = new Client({
      host,
      port,
      secure: security === "tls",
      doSTARTTLS: security !== "tls",
      tls: { rejectUnauthorized: rejectUnauthorized !== false },
      auth:
        account.authMode === "oauth2-access-token"
          ? { user, accessToken: credential }
          : { user, pass: credential },
      // NetEase opens no mailbox for a client that has not named itself.
      clientInfo: { name: "TavoAgent", version: "1.0", vendor: "TavoAgent" },
      maxLiteralSize: MAX_LITERAL_BYTES,
      disableAutoIdle: true,
      logger,
      ...SERVER_TIMEOUTS,
    });
  }

  /**
   * Whether the connection still leads to the server: after a sleep, or a change of network, nobody says that it does not.
   * The server needs this turn to speak, too: without it a mailbox that is still selected shows no new mail.
   */
  async answers(): Promise<boolean> {
    if (!this.client.usable) return false;
    const answer = this.client.noop().then(
      () => true,
      () => false,
    );
    return (await Promise.race([answer, delay(ANSWER_MS, false, { ref: false })])) && this.client.usable;
  }

  /** Turns a command's `false` into a failure with the server's words. */
  async granted<Result>(command: (client: ImapFlow) => Promise<Result | false | undefined>): Promise<Result> {
    this.#refusal = undefined;
    const result = await command(this.client);
    if (result) return result;
    throw this.#refusal ?? new Failure(this.client.usable ? "mail.refused" : "mail.connectionLost");
  }

  /** Of the mailbox that is open. Some servers give none. */
  get uidValidity(): number | undefined {
    const { uidValidity } = this.client.mailbox as MailboxObject;
    return Number(uidValidity) || undefined;
  }

  async fetch(uids: number[], query: FetchQueryObject): Promise<FetchedMessage[]> {
    if (uids.length === 0) return [];
    const rows = await this.client.fetchAll(uids, query, BY_UID);
    return rows.map((row) => ({ ...row, uidValidity: this.uidValidity }));
  }

  /**
   * For good, and nothing but these. Without UIDPLUS a server removes whatever is marked as deleted, also what another
   * program has only marked: that loses its mark until the others are gone.
   */
  async expunge(uids: number[]): Promise<void> {
    const mark = ["\\Deleted"];
    const marked = this.client.capabilities.has("UIDPLUS")
      ? []
      : await this.granted((client) => client.search({ deleted: true }, BY_UID));
    const spared = marked.filter((uid) => !uids.includes(uid));
    if (spared.length > 0) await this.granted((client) => client.messageFlagsRemove(spared, mark, BY_UID));
    try {
      await this.granted((client) => client.messageDelete(uids, BY_UID));
    } finally {
      if (spared.length > 0) await this.client.messageFlagsAdd(spared, mark, BY_UID).catch(() => {});
    }
  }

  /** Also waits for a server that thinks for minutes. It must just have shown that it is there. */
  async patiently<Result>(command: () => Promise<Result>): Promise<Result> {
    // The client has one limit for all commands, and its socket the clock for it.
    const { socket } = this.client as unknown as { socket: Socket };
    socket.setTimeout(SEARCH_SILENCE_MS);
    try {
      return await command();
    } finally {
      socket.setTimeout(SERVER_TIMEOUTS.socketTimeout);
    }
  }

  async end(): Promise<void> {
    if (this.client.usable) await this.client.logout().catch(() => {});
    this.client.close();
  }
}

/** The client's own message for every refusal is "Command failed". */
export function withServerWords(failure: unknown): unknown {
  const { responseText } = Object(failure) as ImapFlowError;
  if (failure instanceof Error && responseText) failure.message = responseText;
  return failure;
}
