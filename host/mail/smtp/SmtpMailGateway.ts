import { stat } from "node:fs/promises";
import { Transform } from "node:stream";
import type { SendMailOptions } from "nodemailer";
import { findRealPath } from "../../../runtime/files/findRealPath.ts";
import { Failure } from "../../../shared/failures/Failure.ts";
import type { MailSendResult } from "../../../shared/mail.ts";
import { unlessAborted } from "../../../shared/unlessAborted.ts";
import { createSecretPathTest } from "../../files/secretPaths.ts";
import { trustSystemCertificates } from "../../network/systemCertificates.ts";
import { isInside } from "../../storage/isInside.ts";
import { type MailLogin, SERVER_TIMEOUTS } from "../accounts/MailLogin.ts";

const MAX_FILE_BYTES = 25 * 2 ** 20;
const MAX_TOTAL_BYTES = 40 * 2 ** 20;

/** The mail standard lets a server check a mail for so long before it confirms it. */
const CONFIRMATION_MS = 10 * 60_000;

const SLICE_BYTES = 64 * 1024;

/** All that talks SMTP. Every call has a connection of its own. */
export class SmtpMailGateway {
  /** Logs in, also where sending is switched off for the account. */
  async verify(login: MailLogin): Promise<void> {
    const transport = await transportFor(login);
    await transport.verify().finally(() => transport.close());
  }

  /**
   * The signal can stop a mail until the server has all of it; from then on nothing but the server's refusal is a
   * failure. `onHandedOver` gets what is true at that moment.
   */
  async send(
    login: MailLogin,
    mail: SendMailOptions,
    signal: AbortSignal = new AbortController().signal,
    onHandedOver: (result: MailSendResult) => void = () => {},
  ): Promise<MailSendResult> {
    const { account } = login;
    if (!account.smtp.enabled) throw new Failure("mail.protocolOff", { protocol: "SMTP" });
    const transport = await transportFor(login, CONFIRMATION_MS);
    const result = { success: true, accountId: account.id } as const;
    let messageId = "";
    const unconfirmed = (): MailSendResult => ({
      ...result,
      messageId,
      response: "",
      accepted: [],
      rejected: [],
      unconfirmed: true,
    });
    let isHandedOver = false;
    transport.use("stream", ({ message }, done) => {
      messageId = message.messageId();
      message.transform(inSlices);
      message.processFunc((source) =>
        source.once("end", () => {
          isHandedOver = true;
          onHandedOver(unconfirmed());
        }),
      );
      done();
    });
    const hangUp = new AbortController();
    try {
      signal.throwIfAborted();
      const sending = transport.sendMail({ ...mail, signal: hangUp.signal }).finally(() => transport.close());
      const { response = "", accepted, rejected } = await unlessAborted(signal, sending);
      return {
        ...result,
        messageId,
        response,
        accepted: accepted.map(String),
        rejected: rejected.map(String),
      };
    } catch (failure) {
      if (isHandedOver && !Object(failure).responseCode) return unconfirmed();
      hangUp.abort();
      throw signal.aborted ? new Failure("mail.sendStopped") : failure;
    }
  }

  /** Gives the real paths. Keys and passwords count as outside, also where the home folder is the workspace. */
  async validateAttachments(paths: string[], allowedRoots: string[]): Promise<string[]> {
    const roots = await Promise.all(allowedRoots.map((root) => findRealPath(root).catch(() => root)));
    const isSecret = createSecretPathTest(process.cwd());
    const files: string[] = [];
    let total = 0;
    for (const path of paths) {
      const file = await findRealPath(path).catch(() => {
        throw new Failure("mail.attachmentMissing", { path });
      });
      if (!roots.some((root) => isInside(root, file)) || (await isSecret(path))) {
        throw new Error(`附件不在当前工作区或授权输出目录：${path}`);
      }
      const info = await stat(file);
      if (!info.isFile()) throw new Error(`附件不是文件：${path}`);
      if (info.size > MAX_FILE_BYTES) throw new Error(`单个附件超过 25MB：${path}`);
      total += info.size;
      if (total > MAX_TOTAL_BYTES) throw new Error("附件总大小超过 40MB");
      files.push(file);
    }
    return files;
  }
}

/** The client hands over a file in one piece: all of it would count as sent before the server has its beginning. */
function inSlices(): Transform {
  return new Transform({
    transform(piece: Buffer, _encoding, done) {
      for (let at = 0; at < piece.length; at += SLICE_BYTES) this.push(piece.subarray(at, at + SLICE_BYTES));
      done();
    },
  });
}

async function transportFor(
  { account, credential }: MailLogin,
  socketTimeout = SERVER_TIMEOUTS.socketTimeout,
) {
  const { createTransport } = await import("nodemailer");
  trustSystemCertificates();
  const { host, port, security, username: user, rejectUnauthorized } = account.smtp;
  return createTransport({
    host,
    port,
    secure: security === "tls",
    requireTLS: true,
    tls: { rejectUnauthorized: rejectUnauthorized !== false },
    auth:
      account.authMode === "oauth2-access-token"
        ? { type: "OAuth2", user, accessToken: credential }
        : { user, pass: credential },
    // Else a server that offers no login passes the test with any password.
    forceAuth: true,
    disableFileAccess: true,
    disableUrlAccess: true,
    ...SERVER_TIMEOUTS,
    socketTimeout,
  });
}
