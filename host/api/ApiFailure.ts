import { type FailureReport, ownReportOf } from "../../shared/failures/Failure.ts";

/** A failure that a route names: it reaches the page as this code, message and HTTP status. */
export class ApiFailure extends Error {
  override readonly name = "ApiFailure";
  readonly code: string;
  readonly status: number;
  /** Whatever else the route's callers can use. */
  readonly details: unknown;
  /** What pages say in the user's language. */
  readonly failure: FailureReport | undefined;

  constructor(code: string, message: string, status = 400, details?: unknown, failure?: FailureReport) {
    super(message);
    this.code = code;
    this.status = status;
    this.details = details;
    this.failure = failure;
  }
}

/** For what this system, or this build, does not have. */
export function unavailable(feature: string): ApiFailure {
  return new ApiFailure("UNAVAILABLE", `${feature} is not available`, 501);
}

/** Gives every failure of `work` this code and status. */
export async function failingAs<Answer>(
  code: string,
  work: () => Answer | Promise<Answer>,
  status = 500,
): Promise<Answer> {
  try {
    return await work();
  } catch (error) {
    if (error instanceof ApiFailure) throw error;
    const own = ownReportOf(error);
    throw new ApiFailure(code, own?.message ?? messageOf(error), status, undefined, own);
  }
}

export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
