/**
 * What a failure means for the connection. After "refused" it still works. After "forgotten" the server no longer knows
 * the session, and has not run the request.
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
