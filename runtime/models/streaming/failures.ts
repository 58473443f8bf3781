import { Failure, reportOf } from "../../../shared/failures/Failure.ts";
import { jsonIn } from "../../../shared/looseValues.ts";
import { withoutSecrets } from "../../../shared/withoutSecrets.ts";
import { LLMError } from "../types.ts";

export function failedWith(
  failure: Failure,
  details: Pick<LLMError, "code"> & Partial<Pick<LLMError, "retryable">>,
): LLMError {
  return new LLMError(failure.message, { ...details, failure: reportOf(failure) });
}

export function cancelled(): LLMError {
  return new LLMError("模型调用已取消", { code: "cancelled" });
}

export function invalidAddress(baseUrl: string): LLMError {
  return failedWith(new Failure("models.invalidAddress", { address: baseUrl || "–" }), { code: "unknown" });
}

/** The stream ended before the model said that its answer was complete. */
export function unfinished(): LLMError {
  return failedWith(new Failure("models.unfinishedAnswer"), { code: "network_error", retryable: true });
}

/** What a vendor reports inside a stream, or as the reason for an early end. */
export function reportedFailure(report: unknown): LLMError {
  const { message, code, type } = (typeof report === "object" ? report : {}) as Record<string, unknown>;
  const text = [message, code, type, report].find((part) => typeof part === "string") as string | undefined;
  const retryable = !/invalid|content|context|sensitive|quota/i.test(`${code} ${type}`);
  return new LLMError(text ?? "The model ended its answer early", { code: "unknown", retryable });
}

/** Reads an answer with a failure status to its end. */
export async function failedResponse(response: Response): Promise<LLMError> {
  const rawBody = await response.text().catch(() => "");
  const { status, headers } = response;
  const detail = messageIn(rawBody) ?? response.statusText;
  // Vendors use 429 for an empty account as well, and that does not pass by waiting.
  const busy = [408, 409, 425, 429].includes(status) && !rawBody.includes("insufficient_quota");
  return new LLMError(`${status} ${detail}`.trim(), {
    code: "unknown",
    retryable: busy || status >= 500,
    retryAfterMs: retryAfter(headers),
    statusCode: status,
    rawBody,
    responseHeaders: Object.fromEntries(headers),
  });
}

/** The readable part of an error's body; nothing for a web page, which a proxy shows in place of the vendor. */
export function messageIn(body: string): string | undefined {
  if (/^\s*</.test(body)) return undefined;
  const parsed = jsonIn(body);
  if (parsed === undefined) return body.slice(0, 300) || undefined;
  const record = (Array.isArray(parsed) ? parsed[0] : parsed) as Record<string, unknown> | null;
  const error = record?.error as Record<string, unknown> | string | undefined;
  const texts = [
    (error as Record<string, unknown>)?.message,
    error,
    record?.message,
    record?.detail,
    record?.msg,
  ];
  return (texts.find((text) => typeof text === "string" && text) as string | undefined) ?? body.slice(0, 300);
}

function retryAfter(headers: Headers): number | undefined {
  const exact = Number(headers.get("retry-after-ms") || Number.NaN);
  if (exact >= 0) return exact;
  const value = headers.get("retry-after");
  if (!value) return undefined;
  const milliseconds = Number.isNaN(Number(value)) ? Date.parse(value) - Date.now() : Number(value) * 1000;
  return Number.isNaN(milliseconds) ? undefined : Math.max(0, milliseconds);
}

/** What the vendors' clients throw, and whatever else went wrong on the way to the vendor or back. */
export function thrownFailure(error: unknown): LLMError {
  if (error instanceof LLMError) return error;
  if (error instanceof Failure) return failedWith(error, { code: "unknown" });
  const report = (error as { error?: { error?: unknown } }).error;
  if (report) return reportedFailure(report.error ?? report);
  // The outer messages only say that something failed; the innermost one says what.
  let reason = error;
  while (reason instanceof Error && reason.cause instanceof Error) reason = reason.cause;
  const { message, code } = reason as { message?: string; code?: string };
  const text = `Network error: ${message || code || reason}`;
  return new LLMError(text, { code: "network_error", retryable: true });
}

/** Some servers repeat the key they refuse. */
export function withoutKey(error: LLMError, key: string | undefined): LLMError {
  if (!key) return error;
  const clean = (text: string) => withoutSecrets(text, [key]);
  const { rawBody, responseHeaders } = error;
  const headers = Object.entries(responseHeaders ?? {}).map(([name, value]) => [name, clean(value)]);
  return new LLMError(clean(error.message), {
    ...error,
    rawBody: rawBody && clean(rawBody),
    responseHeaders: responseHeaders && Object.fromEntries(headers),
  });
}
