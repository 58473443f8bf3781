import { type FailureReport, ownReportOf } from "../../shared/failures/Failure.ts";

/** Thrown by routes. The page gets this code, message and HTTP status as its answer. */
export class ApiFailure extends Error {
  override readonly name = "ApiFailure";
  readonly code: string;
  readonly status: number;
  /** More about the failure, for callers that can use it. */
  readonly details: unknown;
  /** Code and values from which pages form the message in the user's language. */
  readonly failure: FailureReport | undefined;

  constructor(code: string, message: string, status = 400, details?: unknown, failure?: FailureReport) {
    super(message);
    this.code = code;
    this.status = status;
    this.details = details;
    this.failure = failure;
  }
}

/** For features that this operating system, or this build, does not have. */
export function unavailable(feature: string): ApiFailure {
  return new ApiFailure("UNAVAILABLE", `${feature} is not available`, 501);
}

/** Runs `work`, and gives its failures this code and status unless they are `ApiFailure`s already. */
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
