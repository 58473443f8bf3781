import type { ImapFlow, ImapFlowError } from "imapflow";
import { Failure } from "../../../shared/failures/Failure.ts";
import { trustSystemCertificates } from "../../network/systemCertificates.ts";
import { type MailLogin, SERVER_TIMEOUTS } from "../accounts/MailLogin.ts";

/** Above the largest fetch of the gateway. */
const MAX_LITERAL_BYTES = 55 * 2 ** 20;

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

  /** Turns a command's `false` into a failure with the server's words. */
  async granted<Result>(command: (client: ImapFlow) => Promise<Result | false | undefined>): Promise<Result> {
    this.#refusal = undefined;
    const result = await command(this.client);
    if (result) return result;
    throw this.#refusal ?? new Failure(this.client.usable ? "mail.refused" : "mail.connectionLost");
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
