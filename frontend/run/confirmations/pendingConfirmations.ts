import type { ApprovalSubject } from "../../../shared/runEvents.ts";
import { Signal } from "../../../shared/Signal.ts";

const LONGEST_STEP_MS = 1000;

/** "all" approves the mails of this question, and all that the run sends later. */
export type Decision = boolean | "all";

/** A tool call that waits for the user's approval. */
export interface PendingToolConfirmation {
  confirmId: string;
  /** The conversation whose run waits. It need not be the open one. */
  conversationId: string;
  toolName: string;
  description: string;
  input: Record<string, unknown>;
  subject?: ApprovalSubject;
  /** ISO 8601. If the user has not answered by then, the run goes on without the tool call. */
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

/** Adds a question to the queue; the user sees one at a time. It can expire before its turn has come. */
export function pushConfirm(confirmation: PendingToolConfirmation): void {
  const entry: Entry = { confirmation };
  queue = [...queue, entry];
  awaitExpiry(entry);
  changed.emit();
  confirmAsked.emit(confirmation);
}

/**
 * Hides all questions while the digital human is presented to visitors, who could answer them. Returns the function
 * that shows them again.
 */
export function holdConfirms(): () => void {
  const set = (isNowHeld: boolean) => {
    isHeld = isNowHeld;
    changed.emit();
  };
  set(true);
  return () => set(false);
}

/** The question that the user sees now: the oldest open one of all conversations. */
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

/** Calls the listener after every change of the pending and the missed questions. */
export function subscribe(listener: () => void): () => void {
  return changed.on(listener);
}

/**
 * Calls `tell` once, as soon as a run of the conversation waits for the user's approval. Returns the function that
 * cancels this.
 */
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

/**
 * Does nothing when the question has been decided already. A decision that comes after `expiresAt` counts as a refusal.
 */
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

/**
 * Checks the clock every second: a single long timer would stand still while the computer sleeps, and fire too late.
 */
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
