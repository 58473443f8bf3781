import type { FastifyError, FastifyReply } from "fastify";
import type { ApiRefusal } from "../../shared/api/route.ts";
import { type FailureReport, ownReportOf } from "../../shared/failures/Failure.ts";
import { ApiFailure, messageOf } from "./ApiFailure.ts";

export function success(reply: FastifyReply, data: unknown): void {
  reply.send({ success: true, data: data ?? null });
}

export function error(
  reply: FastifyReply,
  code: string,
  message: string,
  status = 400,
  details?: unknown,
  { code: key, values }: Partial<FailureReport> = {},
): void {
  const refusal: ApiRefusal = { code, message, details, key, values };
  reply.status(status).send({ success: false, error: refusal });
}

/** Our codes for requests that the HTTP server refuses before any route has run. */
const serverCodes: Record<string, string> = {
  FST_ERR_CTP_BODY_TOO_LARGE: "BODY_TOO_LARGE",
  FST_ERR_CTP_INVALID_MEDIA_TYPE: "UNSUPPORTED_MEDIA_TYPE",
  FST_ERR_BAD_URL: "BAD_REQUEST",
};

/** The one place that turns a thrown error into the answer of an API request. */
export function apiErrorMiddleware(failure: FastifyError | Error, reply: FastifyReply): void {
  if (reply.raw.headersSent) {
    reply.raw.destroy();
    return;
  }
  // The server marks the connection to be closed when it refuses a body. The rest of the body may still be arriving,
  // and closing would then cut off this answer.
  reply.removeHeader("connection");
  if (failure instanceof ApiFailure) {
    error(reply, failure.code, failure.message, failure.status, failure.details, failure.failure);
    return;
  }
  const { code = "", statusCode = 500 } = failure as Partial<FastifyError>;
  if (statusCode >= 400 && statusCode < 500) {
    error(reply, serverCodes[code] ?? "BAD_REQUEST", failure.message, statusCode);
    return;
  }
  error(reply, "INTERNAL_ERROR", messageOf(failure), 500, undefined, ownReportOf(failure));
}
