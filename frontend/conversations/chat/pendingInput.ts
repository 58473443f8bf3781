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

/** What other screens leave for the composer to take up. Nothing of it is sent by itself. */
export interface PendingInput {
  pendingInput: string | null;
  pendingMailRefs: ComposerMailReference[];
  pendingKnowledgeRefs: ComposerKnowledgeReference[];
  /** The expert who shall answer the next new conversation; cleared by the next message. */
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
