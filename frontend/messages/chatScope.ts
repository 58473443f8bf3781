import { createContext, useContext } from "react";

/** Where the files that a message names are looked for. */
export interface FileScope {
  conversationId?: string;
  workspacePath: string | null;
}

/** Tells the views inside a message which conversation it belongs to. */
export interface ChatScope extends FileScope {
  /** Changes when the conversation's stored files do. */
  outputsRev: number;
}

export const ChatScopeContext = createContext<ChatScope>({ workspacePath: null, outputsRev: 0 });

export const useChatScope = () => useContext(ChatScopeContext);
