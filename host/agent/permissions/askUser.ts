import { randomUUID } from "node:crypto";
import type { ConfirmRequest } from "../contract/BackendChatEvent.ts";

export type Question = Pick<ConfirmRequest, "toolName" | "input" | "description" | "subject">;

/** Returns undefined if no answer came in time. */
export async function askUser(
  question: Question,
  emit: (event: ConfirmRequest) => void,
  timeoutMs: number,
): Promise<boolean | undefined> {
  const confirmId = `confirm-${randomUUID()}`;
  const { promise, resolve } = Promise.withResolvers<boolean | undefined>();
  const expiresAt = Date.now() + timeoutMs;
  const timer = setTimeout(resolve, timeoutMs, undefined);
  try {
    emit({
      type: "confirm_request",
      confirmId,
      toolCallId: `permission-${confirmId}`,
      ...question,
      expiresAt: new Date(expiresAt).toISOString(),
      // Check the time as well, because the timer stands still while the computer sleeps.
      resolve: (isApproved) => resolve(Date.now() < expiresAt ? isApproved : undefined),
    });
    return await promise;
  } finally {
    clearTimeout(timer);
  }
}
