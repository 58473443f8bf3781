/**
 * What a failure means for the connection. "refused": it is still good. "forgotten": the server no longer knows
 * it, and so has not run the request.
 */
export type McpFailureKind = "refused" | "failed" | "needs-auth" | "forgotten";

/** Its message holds none of the server's secrets. */
export class McpFailure extends Error {
  override readonly name = "McpFailure";
  readonly kind: McpFailureKind;

  constructor(kind: McpFailureKind, message: string) {
    super(message);
    this.kind = kind;
  }
}
