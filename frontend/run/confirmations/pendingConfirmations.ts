import { Signal } from "../../../shared/Signal.ts";

/** The host refuses a decision that comes too late; ours must be there before. */
const DENY_BEFORE_EXPIRY_MS = 250;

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
  /** Lets the run go on with the decision. */
  resolve: (allowed: boolean) => void;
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
    entry.timer = setTimeout(() => resolveConfirm(confirmId, false), delay);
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

/** Does nothing for a confirmation that was decided before. */
export function resolveConfirm(confirmId: string, allowed: boolean): void {
  const entry = queue.find(({ confirmation }) => confirmation.confirmId === confirmId);
  if (!entry) return;
  clearTimeout(entry.timer);
  queue = queue.filter((other) => other !== entry);
  changed.emit();
  entry.confirmation.resolve(allowed);
}
