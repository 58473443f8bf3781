import type { ChatFileAttachment, ChatImageAttachment } from "../../shared/conversationFiles.ts";
import type { RunOrigin } from "../../shared/RunOrigin.ts";

/** What an answer rests on. */
export interface AnswerGrounds {
  /** For the model, and for this run alone. */
  instructions: string;
  selectedKbIds?: string[];
}

export interface BackendChatOptions {
  images?: ChatImageAttachment[];
  files?: ChatFileAttachment[];
  /** The run's folder. When given, even as undefined, the conversation's own does not count. */
  workspacePath?: string | null;
  /** Absent: the user, in this window. */
  origin?: RunOrigin | undefined;
  digitalHumanProductId?: string;
  /**
   * Makes the run one for anybody's questions: the agent answers from what this finds, as itself and without any tool.
   * It is asked when the conversation shows the question already.
   */
  findGrounds?: () => Promise<AnswerGrounds>;
  /**
   * Done when the conversation shows the message and counts as running, and before any model hears of it. A failure is
   * the run's.
   */
  beforeModel?: () => Promise<unknown>;
  /**
   * Id of the message that this turn replaces, together with everything after it. They are back, and the run counts as
   * refused, when it ends before it has said or done anything.
   */
  replaceFrom?: string;
  /** The caller tells a user who looks elsewhere how the run has ended. */
  isAnnouncedByCaller?: boolean;
  /** The run is accepted: the conversation shows the user's message, and the caller may let go of the text. */
  onRunStarted?: () => void;
}
