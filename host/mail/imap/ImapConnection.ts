import type { Socket } from "node:net";
import { setTimeout as delay } from "node:timers/promises";
import type { FetchMessageObject, FetchQueryObject, ImapFlow, ImapFlowError, MailboxObject } from "imapflow";
import { Failure } from "../../../shared/failures/Failure.ts";
import type { MailMessageKey } from "../../../shared/mail.ts";
import { trustSystemCertificates } from "../../network/systemCertificates.ts";
import { type MailLogin, SERVER_TIMEOUTS } from "../accounts/MailLogin.ts";

/** The most that the server may send in one piece. It has to be more than `ImapMailGateway` ever asks for. */
const MAX_LITERAL_BYTES = 55 * 2 ** 20;

/** How long a server may be silent during a search: without an index, it reads every mail of the folder. */
const SEARCH_SILENCE_MS = 5 * 60_000;

/** How long a server may take to answer a `NOOP`, for which it has nothing to do. */
const ANSWER_MS = 4000;

export const BY_UID = { uid: true };

export type FetchedMessage = FetchMessageObject & Pick<MailMessageKey, "uidValidity">;

/** One connection to an IMAP server. */
export class ImapConnection {
  readonly client: ImapFlow;
  /** Why the server refused a command. The IMAP library mostly returns `false`, and only its logger gets the reason. */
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
      // NetEase's servers open no mailbox for a client that has not sent its name.
      clientInfo: { name: "TavoAgent", version: "1.0", vendor: "TavoAgent" },
      maxLiteralSize: MAX_LITERAL_BYTES,
      disableAutoIdle: true,
      logger,
      ...SERVER_TIMEOUTS,
    });
  }

  /**
   * Whether the server still answers. After the computer has slept or changed networks, nothing else shows that the
   * connection is dead. The question also lets the server report new mail: without it, a folder that is still selected
   * would not show any.
   */
  async answers(): Promise<boolean> {
    if (!this.client.usable) return false;
    const answer = this.client.noop().then(
      () => true,
      () => false,
    );
    return (await Promise.race([answer, delay(ANSWER_MS, false, { ref: false })])) && this.client.usable;
  }

  /** Runs a command. If the IMAP library returns `false`, throws an error with the server's own reason. */
  async granted<Result>(command: (client: ImapFlow) => Promise<Result | false | undefined>): Promise<Result> {
    this.#refusal = undefined;
    const result = await command(this.client);
    if (result) return result;
    throw this.#refusal ?? new Failure(this.client.usable ? "mail.refused" : "mail.connectionLost");
  }

  /** The `uidValidity` of the open folder. Some servers have none. */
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
   * Deletes exactly these mails, for good. A server without UIDPLUS deletes every mail that is marked as deleted, even
   * one that another program has only marked. So those lose their mark until this is done.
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

  /**
   * Runs a command for which the server may need minutes. Only call this right after the server has answered something,
   * because a dead connection would be noticed just as late.
   */
  async patiently<Result>(command: () => Promise<Result>): Promise<Result> {
    // The IMAP library has a single time limit for all commands, the time-out of its socket. So that is raised during
    // this command.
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

/** Puts the server's reason into the error, whose message is always "Command failed". */
export function withServerWords(failure: unknown): unknown {
  const { responseText } = Object(failure) as ImapFlowError;
  if (failure instanceof Error && responseText) failure.message = responseText;
  return failure;
}
