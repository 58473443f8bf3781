import { type FailureValues, ownReportOf } from "../../shared/failures/Failure.ts";

/** A failure that a route names: it reaches the page as this code, message and HTTP status. */
export class ApiFailure extends Error {
  override readonly name = "ApiFailure";
  readonly code: string;
  readonly status: number;
  /** Whatever else the route's callers can use. */
  readonly details: unknown;
  /** Of a failure that pages say in the user's language. */
  readonly values: FailureValues | undefined;

  constructor(code: string, message: string, status = 400, details?: unknown, values?: FailureValues) {
    super(message);
    this.code = code;
    this.status = status;
    this.details = details;
    this.values = values;
  }
}

/** For what this system, or this build, does not have. */
export function unavailable(feature: string): ApiFailure {
  return new ApiFailure("UNAVAILABLE", `${feature} is not available`, 501);
}

/** Gives every failure of `work` this status, and this code where it has none of its own. */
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
    const { message } = own ?? { message: messageOf(error) };
    throw new ApiFailure(own?.code ?? code, message, status, undefined, own?.values);
  }
}

export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
