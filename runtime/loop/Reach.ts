import type { ApprovalSubject } from "../../shared/runEvents.ts";

/** What a call touches outside its conversation. Gates, limits and reports ask this, never a tool's name. */
export interface Reach {
  /** Files and folders, as the tool takes them: relative ones begin in the working folder. */
  reads?: readonly string[];
  writes?: readonly string[];
  /** Command lines. */
  runs?: readonly string[];
  /** Mails in the user's name. */
  sends?: readonly OutgoingMail[];
  /** A message leaves through the user's chat channels. */
  posts?: boolean;
  /** What will stand below the user's mails from now on. */
  signs?: string;
  /**
   * The records that it changes and that are no files: a task's name, a page's title, a table. A failed call is made good
   * by later ones for the same records, and one that names none by the next call of its tool.
   */
  keeps?: string | readonly string[];
  /** The question that the user has to answer before the call runs. Runs that never ask go on without it. */
  asks?: { description: string; subject?: ApprovalSubject };
}

export interface OutgoingMail {
  recipients: readonly string[];
  /** Those in To and Cc, whose addresses all recipients see. */
  visible?: readonly string[];
  subject: string;
  text?: string;
  html?: string;
  attachments: readonly string[];
  /** The mail that it answers, as its tool names it. */
  answers?: unknown;
  /** Stands for all mails that the runs of a scheduled task will send. The subject is the task's name. */
  isOfTask?: boolean;
}

/**
 * Whether something is different after the call, so that to forget the call would not undo it. Most commands only look
 * something up: their results tell.
 */
export function acts({ writes, sends, posts, signs, keeps }: Reach): boolean {
  const isNamed = [signs, keeps].some((text) => text !== undefined);
  return isNamed || posts === true || [writes, sends].some((reached) => reached?.length);
}

export const reachesNothing = (): Reach => ({});
