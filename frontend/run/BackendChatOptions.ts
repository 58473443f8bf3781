import type { ChatFileAttachment, ChatImageAttachment } from "../../shared/conversationFiles.ts";
import type { PermissionMode } from "../settings/settingsState.ts";

export interface BackendChatOptions {
  images?: ChatImageAttachment[];
  files?: ChatFileAttachment[];
  /** The run's folder. When given, even as undefined, the conversation's own does not count. */
  workspacePath?: string | null;
  /** For this run only. */
  permissionMode?: PermissionMode;
  digitalHumanProductId?: string;
  /** Id of the message that this turn replaces, together with everything after it. */
  replaceFrom?: string;
  /** The run is accepted: the conversation shows the user's message, and the caller may let go of the text. */
  onRunStarted?: () => void;
}
