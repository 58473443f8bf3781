import type { ApprovalSubject } from "../../../shared/runEvents.ts";
import { Signal } from "../../../shared/Signal.ts";

const LONGEST_STEP_MS = 1000;

/** "all": yes, also to all mails that the run sends later. */
export type Decision = boolean | "all";

/** A tool call that waits for the user's approval. */
export interface PendingToolConfirmation {
  confirmId: string;
  /** Whose run waits. It need not be the conversation that is open. */
  conversationId: string;
  toolName: string;
  description: string;
  input: Record<string, unknown>;
  subject?: ApprovalSubject;
  /** ISO 8601; by then the run has gone on as if nobody were there. */
  expiresAt?: string;
  /** Lets the run go on with the decision. */
  resolve: (decision: Decision) => void;
}

interface Entry {
  confirmation: PendingToolConfirmation;
  timer?: ReturnType<typeof setTimeout>;
}

let queue: Entry[] = [];
let missed: PendingToolConfirmation[] = [];
let isHeld = false;
const changed = new Signal();
/** A run has asked for an approval. */
export const confirmAsked = new Signal<PendingToolConfirmation>();

/** Asks the user once the confirmations before this one are decided. Its time runs from now on. */
export function pushConfirm(confirmation: PendingToolConfirmation): void {
  const entry: Entry = { confirmation };
  queue = [...queue, entry];
  awaitExpiry(entry);
  changed.emit();
  confirmAsked.emit(confirmation);
}

/** Nothing is asked or told while visitors stand before the window: they could answer it. Returns what ends that. */
export function holdConfirms(): () => void {
  const set = (isNowHeld: boolean) => {
    isHeld = isNowHeld;
    changed.emit();
  };
  set(true);
  return () => set(false);
}

/** What the user is asked now: the oldest open confirmation of all conversations. */
export function getPendingConfirm(): PendingToolConfirmation | null {
  return isHeld ? null : (queue[0]?.confirmation ?? null);
}

/** The oldest confirmation that nobody has answered in time, until the user has taken note of it. */
export function getMissedConfirm(): PendingToolConfirmation | null {
  return isHeld ? null : (missed[0] ?? null);
}

export function dismissMissedConfirm(confirmId: string): void {
  missed = missed.filter((confirmation) => confirmation.confirmId !== confirmId);
  changed.emit();
}

/** Calls after every change of what is pending or missed. */
export function subscribe(listener: () => void): () => void {
  return changed.on(listener);
}

/** Calls once, as soon as a run of the conversation waits for the user. Returns what ends that. */
export function onceAsked(conversationId: string, tell: () => void): () => void {
  const look = () => {
    if (!queue.some(({ confirmation }) => confirmation.conversationId === conversationId)) return;
    stop();
    tell();
  };
  const stop = changed.on(look);
  look();
  return stop;
}

/** Does nothing for a confirmation that was decided before. One that comes too late decides nothing any more. */
export function resolveConfirm(confirmId: string, decision: Decision): void {
  const entry = queue.find(({ confirmation }) => confirmation.confirmId === confirmId);
  if (!entry) return;
  clearTimeout(entry.timer);
  queue = queue.filter((other) => other !== entry);
  const { confirmation } = entry;
  const isLate = timeLeft(confirmation) <= 0;
  if (isLate) missed = [...missed, confirmation];
  changed.emit();
  confirmation.resolve(!isLate && decision);
}

/** In short steps: a timer stands still while the computer sleeps. */
function awaitExpiry(entry: Entry): void {
  const { confirmation } = entry;
  const left = timeLeft(confirmation);
  if (left === Number.POSITIVE_INFINITY) return;
  entry.timer = setTimeout(
    () => (timeLeft(confirmation) > 0 ? awaitExpiry(entry) : resolveConfirm(confirmation.confirmId, false)),
    Math.min(Math.max(0, left), LONGEST_STEP_MS),
  );
}

function timeLeft({ expiresAt }: PendingToolConfirmation): number {
  return expiresAt ? Date.parse(expiresAt) - Date.now() : Number.POSITIVE_INFINITY;
}
