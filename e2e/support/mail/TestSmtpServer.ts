import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { buffer } from "node:stream/consumers";
import { SMTPServer } from "smtp-server";
import type { TestCertificate } from "./TestCertificate.ts";

interface Options {
  password: string;
  certificate: TestCertificate;
  /** "none" is a server that does not offer STARTTLS, and would take a password in the clear. */
  security: "tls" | "starttls" | "none";
}

export interface ReceivedMail {
  sender: string;
  recipients: string[];
  source: Buffer;
}

/** A real SMTP server that keeps what it gets. It knows no recipient whose address begins with "unknown". */
export class TestSmtpServer {
  readonly received: ReceivedMail[] = [];
  /** Successful or not. */
  readonly logins: { name: string | undefined; method: string }[] = [];
  /** For how long the server considers each recipient, before it reads the mail, and before it says yes to it. */
  pause: { recipient?: Promise<unknown>; reading?: Promise<unknown>; mail?: Promise<unknown> } = {};
  readonly #server: SMTPServer;

  private constructor({ password, certificate: { key, cert }, security }: Options) {
    const refusal = (responseCode: number, message: string) =>
      Object.assign(new Error(message), { responseCode });
    this.#server = new SMTPServer({
      key,
      cert,
      secure: security === "tls",
      ...(security === "none" && { disabledCommands: ["STARTTLS"], allowInsecureAuth: true }),
      authMethods: ["PLAIN", "LOGIN", "XOAUTH2"],
      disableReverseLookup: true,
      closeTimeout: 100,
      onAuth: (auth, _session, done) => {
        this.logins.push({ name: auth.username, method: auth.method });
        const secret = auth.method === "XOAUTH2" ? auth.accessToken : auth.password;
        if (secret === password) done(null, { user: auth.username });
        else done(refusal(535, "Bad login"));
      },
      onRcptTo: async ({ address }, _session, done) => {
        await this.pause.recipient;
        done(address.startsWith("unknown") ? refusal(550, "Invalid User") : null);
      },
      onData: async (stream, { envelope: { mailFrom, rcptTo } }, done) => {
        await this.pause.reading;
        buffer(stream).then(async (source) => {
          const recipients = rcptTo.map(({ address }) => address);
          this.received.push({ sender: mailFrom ? mailFrom.address : "", recipients, source });
          await this.pause.mail;
          done();
        }, done);
      },
    });
    // A client that distrusts the certificate hangs up.
    this.#server.on("error", () => {});
  }

  static async start(options: Options): Promise<TestSmtpServer> {
    const smtp = new TestSmtpServer(options);
    await once(smtp.#server.listen(0, "127.0.0.1"), "listening");
    return smtp;
  }

  get port(): number {
    return (this.#server.server.address() as AddressInfo).port;
  }

  stop(): Promise<void> {
    return new Promise((resolve) => this.#server.close(() => resolve()));
  }
}
