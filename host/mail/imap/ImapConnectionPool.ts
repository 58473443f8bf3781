import { Failure } from "../../../shared/failures/Failure.ts";
import { log } from "../../log.ts";
import { secondChance } from "../../network/slowLine.ts";
import { KeyedQueues } from "../../storage/KeyedQueues.ts";
import type { MailLogin } from "../accounts/MailLogin.ts";
import { explaining } from "../explaining.ts";
import { ImapConnection, withServerWords } from "./ImapConnection.ts";

const IDLE_TIMEOUT_MS = 60_000;
/** The IMAP library takes 30 seconds of silence for a dead server, so an idle connection sends a `NOOP` this often. */
const KEEP_ALIVE_MS = 25_000;

export interface RefusedLogin {
  failure: Failure;
  at: number;
}

interface Pooled {
  connection: ImapConnection;
  /** Timers of an idle connection: one sends a `NOOP` to keep it alive, the other closes it after a while. */
  timers: NodeJS.Timeout[];
}

/**
 * Slow operations have a connection of their own. A server may take minutes to search all texts or to receive a large
 * mail, and the user must still be able to open a mail.
 */
export type Lane = "usual" | "slow";

const keyOf = (accountId: string, lane: Lane) => `${lane}:${accountId}`;

/**
 * Keeps one connection open for each account and lane, because logging in is the slowest step. Operations on the same
 * connection run one after another.
 */
export class ImapConnectionPool {
  readonly #pool = new Map<string, Pooled>();
  readonly #queues = new KeyedQueues();
  /** The last refused login of each account. Deleted as soon as a login succeeds. */
  readonly #refusedLogins = new Map<string, RefusedLogin>();

  async withClient<Result>(
    login: MailLogin,
    operation: (connection: ImapConnection) => Promise<Result>,
    lane: Lane = "usual",
  ): Promise<Result> {
    const { id, imap } = login.account;
    const key = keyOf(id, lane);
    if (!imap.enabled) throw new Failure("mail.protocolOff", { protocol: "IMAP" });
    return this.#queues.run(key, async () => {
      const answer = this.#take(login, key)
        .then(operation)
        .catch((failure) => {
          throw withServerWords(failure);
        });
      return explaining(answer)
        .catch((failure) => {
          if (failure.code === "mail.loginRefused") this.#refusedLogins.set(id, { failure, at: Date.now() });
          throw failure;
        })
        .finally(() => this.#rest(key));
    });
  }

  refusedLogin(accountId: string): RefusedLogin | undefined {
    return this.#refusedLogins.get(accountId);
  }

  /** Ends an account's connections once the operations already asked for are finished. Later ones log in again. */
  disconnect(accountId: string): void {
    this.#refusedLogins.delete(accountId);
    for (const key of [keyOf(accountId, "usual"), keyOf(accountId, "slow")])
      void this.#queues.run(key, () => this.#end(key));
  }

  /** Closes all connections at once, without waiting for the servers. */
  close(): void {
    for (const key of this.#pool.keys()) this.#remove(key)?.client.close();
  }

  async #take(login: MailLogin, key: string): Promise<ImapConnection> {
    const pooled = this.#pool.get(key);
    if (pooled) {
      stopTimers(pooled);
      if (await pooled.connection.answers()) return pooled.connection;
    }
    this.#end(key);
    const { ImapFlow } = await import("imapflow");
    const connection = new ImapConnection(ImapFlow, login);
    this.#observeConnection(login.account.id, key, connection);
    this.#pool.set(key, { connection, timers: [] });
    const mayTryAgain = secondChance();
    try {
      await connection.client.connect();
      this.#refusedLogins.delete(login.account.id);
    } catch (failure) {
      this.#end(key);
      if (mayTryAgain(failure)) return this.#take(login, key);
      throw failure;
    }
    return connection;
  }

  /** Forgets a connection that breaks. An "error" event without a listener would end the host. */
  #observeConnection(accountId: string, key: string, connection: ImapConnection): void {
    const forget = () => {
      if (this.#pool.get(key)?.connection === connection) this.#remove(key);
    };
    connection.client.on("close", forget);
    connection.client.on("error", ({ message }) => {
      log("mail", `IMAP connection dropped for account ${accountId}: ${message}`);
      forget();
    });
  }

  #rest(key: string): void {
    const pooled = this.#pool.get(key);
    pooled?.timers.push(
      setTimeout(() => this.#end(key), IDLE_TIMEOUT_MS).unref(),
      setInterval(() => pooled.connection.client.noop().catch(() => {}), KEEP_ALIVE_MS).unref(),
    );
  }

  #end(key: string): void {
    void this.#remove(key)?.end();
  }

  #remove(key: string): ImapConnection | undefined {
    const pooled = this.#pool.get(key);
    if (pooled) stopTimers(pooled);
    this.#pool.delete(key);
    return pooled?.connection;
  }
}

function stopTimers({ timers }: Pooled): void {
  for (const timer of timers.splice(0)) clearTimeout(timer);
}
