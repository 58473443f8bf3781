import type { ApprovalSubject } from "../../shared/runEvents.ts";

/**
 * What a tool call touches outside of its conversation. Permission checks, limits and reports decide by this, never by
 * the tool's name.
 */
export interface Reach {
  /** Files and folders that the call reads. Relative paths start in the working folder. */
  reads?: readonly string[];
  writes?: readonly string[];
  /** Command lines that the call runs. */
  runs?: readonly string[];
  /** Mails that the call sends in the user's name. */
  sends?: readonly OutgoingMail[];
  /** Whether the call sends a message through one of the user's chat channels. */
  posts?: boolean;
  /** The new signature below the user's mails, if the call changes it. */
  signs?: string;
  /**
   * What the call changes besides files, such as a task's name, a page's title or a table. If a call fails, later calls
   * that name the same records make up for it. If it names none, the next successful call of the same tool does.
   */
  keeps?: string | readonly string[];
  /** A question that the user must answer with yes before the call. Runs that need no approval go on without it. */
  asks?: { description: string; subject?: ApprovalSubject };
}

export interface OutgoingMail {
  recipients: readonly string[];
  /** Recipients in To and Cc. Everybody who gets the mail sees their addresses. */
  visible?: readonly string[];
  subject: string;
  text?: string;
  html?: string;
  attachments: readonly string[];
  /** The mail to which this one is a reply, as the tool names it. */
  answers?: unknown;
  /** True if this stands for all mails that a scheduled task will send. `subject` is then the name of the task. */
  isOfTask?: boolean;
}

/**
 * Whether the call has lasting effects, which stay even if the call is removed from the conversation. `runs` does not
 * count, because most commands only look something up. Whether a command has changed something is told by its result.
 */
export function acts({ writes, sends, posts, signs, keeps }: Reach): boolean {
  const isNamed = [signs, keeps].some((text) => text !== undefined);
  return isNamed || posts === true || [writes, sends].some((reached) => reached?.length);
}

export const reachesNothing = (): Reach => ({});
