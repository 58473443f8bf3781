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
   * The record that it changes and that is no file: a task's name, a page's title, a table. A failed call is made good by
   * a later one for the same record.
   */
  keeps?: string;
  /** Not to be done without the user's word, unless the run never asks: what he is asked. */
  asks?: { description: string; subject?: ApprovalSubject };
}

export interface OutgoingMail {
  recipients: readonly string[];
  /** Those of them whose addresses the others see. */
  visible?: readonly string[];
  subject: string;
  text?: string;
  html?: string;
  attachments: readonly string[];
  /** The mail that it answers, as its tool names it. */
  answers?: unknown;
  /** Not one mail, but all that the runs of a scheduled task will send; its name is the subject. */
  isOfTask?: boolean;
}

export const reachesNothing = (): Reach => ({});
