/**
 * - "busy": the conversation has a run already; `waitForBackendChatIdle` tells when to try again.
 * - "not-ready": no model can run, or the conversation's expert is missing; the message is meant for the user. So is
 *   that of a model that has refused a turn which was to replace others.
 * - "stopped": the user stopped the run before it began.
 */
export type RunRefusalReason = "busy" | "not-ready" | "stopped";

/** The run was not accepted. Nothing has changed in the conversation, so the caller keeps the user's text. */
export class RunRefusedError extends Error {
  override readonly name = "RunRefusedError";
  readonly reason: RunRefusalReason;

  constructor(reason: RunRefusalReason, message: string, options?: ErrorOptions) {
    super(message, options);
    this.reason = reason;
  }
}
