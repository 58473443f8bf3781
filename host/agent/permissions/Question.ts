import type { JudgedCall } from "../../../runtime/loop/ToolRunner.ts";
import type { ApprovalSubject } from "../../../shared/runEvents.ts";

/** What a call must not do without the user's word. */
export interface Question {
  description: string;
  subject?: ApprovalSubject;
  /** Where he wants no questions, this is refused. */
  isRisky?: boolean;
  /** Why nobody has been asked; the model reads it. */
  unasked?: string;
  /** What the model reads after his no, if not that it is to leave the matter. */
  denied?: string;
  /** Not worth an interruption: where he could be asked, the model reads this too. */
  isMinor?: boolean;
  /** Without his leave the call does the rest. */
  isOptional?: boolean;
  onApproval?: () => void | Promise<void>;
  /** Also where he has not answered, or with other words. */
  onRefusal?: (hasAnswered: boolean) => void | Promise<void>;
}

/** Made for one run, so that it can remember what the user has answered there. */
export type FindQuestions = (
  call: Pick<JudgedCall, "toolCallId" | "input" | "reach" | "reachOf">,
) => Question[] | Promise<Question[]>;

const LONGEST_SHOWN = 200;

export const shown = (text: string): string => text.slice(0, LONGEST_SHOWN);

/** Never to be done. Its message is the reason. */
export class Forbidden extends Error {}

/** Not done, though nobody has refused it. */
export class Unfit extends Error {}
