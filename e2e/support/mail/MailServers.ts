import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { saveMailAccount } from "../../../shared/api/mail.ts";
import type { ApiRoute } from "../../../shared/api/route.ts";
import type { MailAccountInput, MailSecurity } from "../../../shared/mail.ts";
import type { TestHost } from "../TestHost.ts";
import { makeCertificate, type TestCertificate } from "./TestCertificate.ts";
import { TestDovecot } from "./TestDovecot.ts";
import { TestSmtpServer } from "./TestSmtpServer.ts";

export const MAIL_PASSWORD = "s3cr3t-mail-code";

type Servers = { imap: TestDovecot; smtp: TestSmtpServer; smtpTls: TestSmtpServer };

/** A mail provider on 127.0.0.1, whose certificate a host with `env` trusts. */
export class MailServers {
  readonly imap: TestDovecot;
  /** With STARTTLS. */
  readonly smtp: TestSmtpServer;
  readonly smtpTls: TestSmtpServer;
  readonly certificate: TestCertificate;
  readonly #folder: string;

  private constructor(folder: string, certificate: TestCertificate, { imap, smtp, smtpTls }: Servers) {
    this.#folder = folder;
    this.certificate = certificate;
    this.imap = imap;
    this.smtp = smtp;
    this.smtpTls = smtpTls;
  }

  static async start(): Promise<MailServers> {
    const folder = mkdtempSync(join(tmpdir(), "tavo-mail-"));
    const options = { password: MAIL_PASSWORD, certificate: makeCertificate(folder, "provider") };
    const [imap, smtp, smtpTls] = await Promise.all([
      TestDovecot.start(options),
      TestSmtpServer.start({ ...options, security: "starttls" }),
      TestSmtpServer.start({ ...options, security: "tls" }),
    ]);
    return new MailServers(folder, options.certificate, { imap, smtp, smtpTls });
  }

  get env(): Record<string, string> {
    return { NODE_EXTRA_CA_CERTS: this.certificate.certPath };
  }

  /** Every address has a mailbox here. */
  account(email: string, imap: MailSecurity = "tls", smtp: MailSecurity = "starttls"): MailAccountInput {
    const host = "127.0.0.1";
    return {
      email,
      credential: MAIL_PASSWORD,
      imap: { host, security: imap, port: imap === "tls" ? this.imap.tlsPort : this.imap.starttlsPort },
      smtp: { host, security: smtp, port: (smtp === "tls" ? this.smtpTls : this.smtp).port },
    };
  }

  /** Gives the new account's id. */
  async addAccount(host: TestHost, email: string, changes: Partial<MailAccountInput> = {}): Promise<string> {
    return (await answerOf(host, saveMailAccount, { ...this.account(email), ...changes })).id;
  }

  async stop(): Promise<void> {
    await Promise.all([this.imap.stop(), this.smtp.stop(), this.smtpTls.stop()]);
    rmSync(this.#folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

/** The data of a call that must succeed; a refusal is thrown with its words. */
export async function answerOf<Input extends object, Answer>(
  host: TestHost,
  route: ApiRoute<Input, Answer>,
  input: NoInfer<Input>,
): Promise<Answer> {
  const answer = await host.call(route, input);
  if (answer.success) return answer.data;
  throw new Error(answer.error.message);
}
