import { Signal } from "../../../shared/Signal.ts";
import { createLogger } from "../../shell/logging/logger.ts";

/** The host refuses a decision that comes too late; ours must be there before. */
const DENY_BEFORE_EXPIRY_MS = 250;

const log = createLogger("toolConfirmations");

/** A tool call that waits for the user's approval. */
export interface PendingToolConfirmation {
  confirmId: string;
  /** Whose run waits. It need not be the conversation that is open. */
  conversationId: string;
  toolName: string;
  description: string;
  input: Record<string, unknown>;
  /** ISO 8601; then it counts as refused. */
  expiresAt?: string;
  /** Sends the decision. */
  resolve: (allowed: boolean) => Promise<void>;
}

interface Entry {
  confirmation: PendingToolConfirmation;
  timer?: ReturnType<typeof setTimeout>;
}

let queue: Entry[] = [];
const changed = new Signal();

/** Asks the user once the confirmations before this one are decided. Its time runs from now on. */
export function pushConfirm(confirmation: PendingToolConfirmation): void {
  const { confirmId, expiresAt } = confirmation;
  const entry: Entry = { confirmation };
  if (expiresAt) {
    const delay = Math.max(0, Date.parse(expiresAt) - Date.now() - DENY_BEFORE_EXPIRY_MS);
    entry.timer = setTimeout(() => void resolveConfirm(confirmId, false), delay);
  }
  queue = [...queue, entry];
  changed.emit();
}

/** What the user is asked now: the oldest open confirmation of all conversations. */
export function getPendingConfirm(): PendingToolConfirmation | null {
  return queue[0]?.confirmation ?? null;
}

/** Calls after every change of what is pending. */
export function subscribe(listener: () => void): () => void {
  return changed.on(listener);
}

/** Never fails: a decision that cannot be sent ends the run, which says so itself. */
export async function resolveConfirm(confirmId: string, allowed: boolean): Promise<void> {
  const entry = queue.find(({ confirmation }) => confirmation.confirmId === confirmId);
  if (!entry) return;
  clearTimeout(entry.timer);
  queue = queue.filter((other) => other !== entry);
  changed.emit();
  try {
    await entry.confirmation.resolve(allowed);
  } catch (error) {
    log.warn("The decision could not be sent", error);
  }
}
