/**
 * - "busy": the conversation has a run already; `waitForBackendChatIdle` tells when to try again.
 * - "not-ready": no model can run, the conversation's expert is missing, or a turn that was to replace earlier messages
 *   failed before it said anything. The error's message is meant for the user.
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
