import { Failure } from "../../shared/failures/Failure.ts";
import { messageOf } from "../api/ApiFailure.ts";

const DNS_CODES = /^(ENOTFOUND|EAI_AGAIN|EDNS)$/;
const NETWORK_CODES = /TIMEOUT$|^(ETIMEDOUT|ESOCKET|ECONN(RESET|REFUSED|ABORTED)|E(HOST|NET)UNREACH)$/;

/** A server that has no time, or too many connections: it has not looked at the password. */
const BUSY_CODES = /^(UNAVAILABLE|INUSE|LIMIT|SERVERBUG)$/;
const LOST_CODES = /^(NoConnection|EConnectionClosed)$/;

/** What Node and the two mail clients add to their errors. */
interface ClientFailure {
  code?: string;
  /** Only what the server itself has said comes with one. */
  response?: unknown;
  authenticationFailed?: boolean;
  serverResponseCode?: string;
}

/**
 * Says what the user can do about a failed connection. The kind of the failure chooses, never the
 * server's words: "550 Invalid User" is about a recipient, not about the password.
 */
export function explaining<Result>(work: Promise<Result>): Promise<Result> {
  return work.catch((failure) => {
    throw explained(failure);
  });
}

function explained(failure: unknown): Error {
  if (failure instanceof Failure) return failure;

  const {
    code = "",
    response,
    authenticationFailed,
    serverResponseCode = "",
  }: ClientFailure = Object(failure);
  const message = messageOf(failure);
  if (DNS_CODES.test(code)) return new Failure("mail.unknownHost", {}, { cause: failure });
  // The SMTP client calls this a socket error, and keeps no more than its words.
  if (!response && /certificate|self.signed|unable to verify/i.test(message))
    return new Failure("mail.certificateUntrusted", {}, { cause: failure });
  if (NETWORK_CODES.test(code)) return new Failure("mail.unreachable", {}, { cause: failure });
  if (LOST_CODES.test(code)) return new Failure("mail.connectionLost", {}, { cause: failure });
  if (code === "EAUTH" || (authenticationFailed && !BUSY_CODES.test(serverResponseCode)))
    return new Failure("mail.loginRefused", {}, { cause: failure });
  return new Error(message.slice(0, 500), { cause: failure });
}
