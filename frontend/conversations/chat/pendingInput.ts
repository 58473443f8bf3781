import type { MailMessageKey } from "../../../shared/mail.ts";

/** A mail that the user cites. */
export interface ComposerMailReference extends MailMessageKey {
  subject: string;
  from?: string;
  date?: string;
}

/** A knowledge page or folder that the user cites. */
export interface ComposerKnowledgeReference {
  kind: "document" | "directory";
  path: string;
  title: string;
  rootPath: string;
}

/**
 * What other screens put into the composer, such as a text or mails. It is sent only when the user sends the message.
 */
export interface PendingInput {
  pendingInput: string | null;
  pendingMailRefs: ComposerMailReference[];
  pendingKnowledgeRefs: ComposerKnowledgeReference[];
  /** Name of the expert who shall answer the next new conversation. The next message clears it. */
  pendingAgentName: string | null;
  pendingAutoSkill: string | null;
}

export const noPendingInput: PendingInput = {
  pendingInput: null,
  pendingMailRefs: [],
  pendingKnowledgeRefs: [],
  pendingAgentName: null,
  pendingAutoSkill: null,
};

export function pendingInputActions({ setState }: { setState(change: () => Partial<PendingInput>): void }) {
  return {
    setPendingInput: (text: string | null) => setState(() => ({ pendingInput: text })),
    setPendingMailRefs: (references: ComposerMailReference[]) =>
      setState(() => ({ pendingMailRefs: references })),
    setPendingKnowledgeRefs: (references: ComposerKnowledgeReference[]) =>
      setState(() => ({ pendingKnowledgeRefs: references })),
    setPendingAgent: (name: string | null) => setState(() => ({ pendingAgentName: name })),
    setPendingAutoSkill: (name: string | null) => setState(() => ({ pendingAutoSkill: name })),
  };
}
