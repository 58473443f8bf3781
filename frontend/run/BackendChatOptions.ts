import type { ChatFileAttachment, ChatImageAttachment } from "../../shared/conversationFiles.ts";
import type { RunOrigin } from "../../shared/RunOrigin.ts";

/** What the agent may use to answer a question without any tool, such as passages from knowledge bases. */
export interface AnswerGrounds {
  /** Sent to the model as a system message, in this run alone. */
  instructions: string;
  selectedKbIds?: string[];
}

export interface BackendChatOptions {
  images?: ChatImageAttachment[];
  files?: ChatFileAttachment[];
  /**
   * The folder in which the run works: a new scratch folder when this is null or undefined. Without this member the run
   * works in the conversation's folder.
   */
  workspacePath?: string | null;
  /** Who began the run. Absent: the user, in this window. */
  origin?: RunOrigin | undefined;
  digitalHumanProductId?: string;
  /**
   * For questions that anybody may ask, such as visitors: the general assistant answers from what this function finds,
   * without any tool. Called once the conversation shows the question.
   */
  findGrounds?: () => Promise<AnswerGrounds>;
  /**
   * Called once the conversation shows the message and counts as running, before anything goes to a model. If it fails,
   * the run fails.
   */
  beforeModel?: () => Promise<unknown>;
  /**
   * Id of the message that this turn replaces, together with everything after it. If the run ends before it has said or
   * done anything, the replaced messages come back, and the run counts as refused.
   */
  replaceFrom?: string;
  /** The caller itself notifies the user when the run has ended, so the usual notification is left out. */
  isAnnouncedByCaller?: boolean;
  /**
   * Called when the run is accepted: the conversation now shows the user's message, so the caller may drop its text.
   */
  onRunStarted?: () => void;
}
