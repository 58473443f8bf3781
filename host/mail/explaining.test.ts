import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { createServer } from "node:tls";
import { expect, onTestFinished, test } from "vitest";
import { makeCertificate } from "../../e2e/support/mail/TestCertificate.ts";
import type { MailLogin } from "./accounts/MailLogin.ts";
import { explaining } from "./explaining.ts";
import { ImapConnectionPool } from "./imap/ImapConnectionPool.ts";
import { SmtpMailGateway } from "./smtp/SmtpMailGateway.ts";

const folder = mkdtempSync(join(tmpdir(), "tavo-login-"));
const { key, cert } = makeCertificate(folder, "provider");
rmSync(folder, { recursive: true });

/** Logs in to a server that has this answer to every login, and gives what the user reads. */
async function told(protocol: "IMAP" | "SMTP", answer: string): Promise<string> {
  const server = createServer({ key, cert }, (socket) => {
    const say = (line: string) => socket.write(`${line}\r\n`);
    say(protocol === "IMAP" ? "* OK Ready" : "220 Ready");
    createInterface(socket).on("line", (line) => {
      const [tag, command] = line.split(" ");
      if (protocol === "SMTP") say(tag === "EHLO" ? "250 AUTH PLAIN" : answer);
      else if (command === "LOGIN") say(`${tag} ${answer}`);
      else say(`* CAPABILITY IMAP4rev1\r\n${tag} OK Done`);
    });
    socket.on("error", () => {});
  }).listen(0, "127.0.0.1");
  onTestFinished(() => void server.close());
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  const place = {
    enabled: true,
    host: "127.0.0.1",
    port,
    security: "tls",
    username: "li",
    rejectUnauthorized: false,
  };
  const login = { account: { id: "1", imap: place, smtp: place }, credential: "secret" } as MailLogin;
  const attempt =
    protocol === "IMAP"
      ? new ImapConnectionPool().withClient(login, async () => {})
      : explaining(new SmtpMailGateway().verify(login));
  return attempt.then(String, (failure) => failure.code ?? failure.message);
}

test.each([
  ["SMTP", "535-5.7.8 Username and Password not accepted. Learn more at"],
  ["SMTP", "534-5.7.9 Application-specific password required. Learn more at"],
  ["SMTP", "535 5.7.139 Authentication unsuccessful, basic authentication is disabled."],
  ["SMTP", "535 5.7.8 Error: authentication failed: UGFzc3dvcmQ6"],
  ["SMTP", "535 Login fail. Password is incorrect, login frequency limited, or system is busy."],
  ["SMTP", "454 Authentication failed, please open smtp flag first!"],
  ["IMAP", "NO [AUTHENTICATIONFAILED] Invalid credentials (Failure)"],
  ["IMAP", "NO [ALERT] Application-specific password required (Failure)"],
  ["IMAP", "NO LOGIN Login error or password error"],
  ["IMAP", "NO LOGIN failed."],
  ["IMAP", "NO Login fail. Password is incorrect, login frequency limited, or system is busy."],
] as const)("%s: %s is a refused login", async (protocol, answer) => {
  expect(await told(protocol, answer.replace(/^(\d+)-(.*)/, "$&\r\n$1 $2"))).toBe("mail.loginRefused");
});

test.each([
  ["SMTP", "454 4.7.0 Too many login attempts, please try again later."],
  ["SMTP", "454 4.7.0 Temporary authentication failure"],
  ["IMAP", "NO [ALERT] Too many simultaneous connections. (Failure)"],
  ["IMAP", "NO Maximum number of connections from user+IP exceeded"],
  ["IMAP", "NO [UNAVAILABLE] Temporary authentication failure."],
  ["IMAP", "NO System busy!"],
  ["IMAP", "NO Server Unavailable. 15"],
] as const)("%s: %s says nothing about the password", async (protocol, answer) => {
  expect(await told(protocol, answer)).toBe(answer.replace(/^NO (\[\w+\] )?/, ""));
});
