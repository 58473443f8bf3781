import { Failure } from "../../../shared/failures/Failure.ts";
import { log } from "../../log.ts";
import { KeyedQueues } from "../../storage/KeyedQueues.ts";
import type { MailLogin } from "../accounts/MailLogin.ts";
import { explaining } from "../explained.ts";
import { ImapConnection, withServerWords } from "./ImapConnection.ts";

const IDLE_TIMEOUT_MS = 60_000;
/** The client takes 30 s of silence for a dead server, also when nobody has asked anything. */
const KEEP_ALIVE_MS = 25_000;

export interface RefusedLogin {
  failure: Failure;
  at: number;
}

interface Pooled {
  connection: ImapConnection;
  /** These run while the connection waits for work. */
  timers: NodeJS.Timeout[];
}

/** One connection for each account, since logging in is the slowest step. An account's operations take turns. */
export class ImapConnectionPool {
  readonly #pool = new Map<string, Pooled>();
  readonly #queues = new KeyedQueues();
  /** By account, as long as no later login has been accepted. */
  readonly #refusedLogins = new Map<string, RefusedLogin>();

  async withClient<Result>(
    login: MailLogin,
    operation: (connection: ImapConnection) => Promise<Result>,
  ): Promise<Result> {
    const { id, imap } = login.account;
    if (!imap.enabled) throw new Failure("mail.protocolOff", { protocol: "IMAP" });
    return this.#queues.run(id, async () => {
      const answer = this.#take(login)
        .then(operation)
        .catch((failure) => {
          throw withServerWords(failure);
        });
      return explaining(answer)
        .catch((failure) => {
          if (failure.code === "mail.loginRefused") this.#refusedLogins.set(id, { failure, at: Date.now() });
          throw failure;
        })
        .finally(() => this.#rest(id));
    });
  }

  refusedLogin(accountId: string): RefusedLogin | undefined {
    return this.#refusedLogins.get(accountId);
  }

  /** What is asked for from now on logs in anew; what was asked for before is finished first. */
  disconnect(accountId: string): void {
    this.#refusedLogins.delete(accountId);
    void this.#queues.run(accountId, () => this.#end(accountId));
  }

  /** Waits for no server. */
  close(): void {
    for (const accountId of this.#pool.keys()) this.#remove(accountId)?.client.close();
  }

  async #take(login: MailLogin): Promise<ImapConnection> {
    const { id } = login.account;
    const pooled = this.#pool.get(id);
    if (pooled) {
      stopTimers(pooled);
      if (await pooled.connection.answers()) return pooled.connection;
    }
    this.#end(id);
    const { ImapFlow } = await import("imapflow");
    const connection = new ImapConnection(ImapFlow, login);
    this.#observeConnection(id, connection);
    this.#pool.set(id, { connection, timers: [] });
    try {
      await connection.client.connect();
      this.#refusedLogins.delete(id);
    } catch (failure) {
      this.#end(id);
      throw failure;
    }
    return connection;
  }

  /** An error event that nobody listens for would end the host. */
  #observeConnection(accountId: string, connection: ImapConnection): void {
    const forget = () => {
      if (this.#pool.get(accountId)?.connection === connection) this.#remove(accountId);
    };
    connection.client.on("close", forget);
    connection.client.on("error", ({ message }) => {
      log("mail", `IMAP connection dropped for account ${accountId}: ${message}`);
      forget();
    });
  }

  #rest(accountId: string): void {
    const pooled = this.#pool.get(accountId);
    pooled?.timers.push(
      setTimeout(() => this.#end(accountId), IDLE_TIMEOUT_MS).unref(),
      setInterval(() => pooled.connection.client.noop().catch(() => {}), KEEP_ALIVE_MS).unref(),
    );
  }

  #end(accountId: string): void {
    void this.#remove(accountId)?.end();
  }

  #remove(accountId: string): ImapConnection | undefined {
    const pooled = this.#pool.get(accountId);
    if (pooled) stopTimers(pooled);
    this.#pool.delete(accountId);
    return pooled?.connection;
  }
}

function stopTimers({ timers }: Pooled): void {
  for (const timer of timers.splice(0)) clearTimeout(timer);
}
