import type { ChatFileAttachment, ChatImageAttachment } from "../../../../shared/conversationFiles.ts";
import type {
  ComposerKnowledgeReference,
  ComposerMailReference,
} from "../../../conversations/chat/pendingInput.ts";
import { mailsOfTokens, withMailsFirst } from "../references/mailReferences.ts";

/** What the composer holds and has not sent. Never changed in place. */
export interface ChatInputDraft {
  /** References stand in it as tokens. */
  text: string;
  images: readonly ChatImageAttachment[];
  files: readonly ChatFileAttachment[];
  /**
   * What the tokens in the text may mean. These stay when their token is deleted: undoing the deletion brings
   * back the token alone.
   */
  selectedSkills: readonly { name: string; description?: string }[];
  mailRefs: readonly ComposerMailReference[];
  knowledgeRefs: readonly ComposerKnowledgeReference[];
}

export const EMPTY_DRAFT: ChatInputDraft = Object.freeze({
  text: "",
  images: [],
  files: [],
  selectedSkills: [],
  mailRefs: [],
  knowledgeRefs: [],
});

function hasAttachments({ images, files }: ChatInputDraft): boolean {
  return images.length > 0 || files.length > 0;
}

/** Whether there is anything to send. */
export function hasContent(draft: ChatInputDraft): boolean {
  return draft.text.trim() !== "" || hasAttachments(draft);
}

/** Puts one draft in front of another, so that neither is lost. */
export function joinDrafts(first: ChatInputDraft, second: ChatInputDraft): ChatInputDraft {
  return {
    text: [first.text, second.text].filter((text) => text.trim() !== "").join("\n"),
    images: [...first.images, ...second.images],
    files: [...first.files, ...second.files],
    selectedSkills: [...first.selectedSkills, ...second.selectedSkills],
    mailRefs: withMailsFirst(
      [first, second].flatMap(({ text, mailRefs }) => mailsOfTokens(text, mailRefs)),
      [...first.mailRefs, ...second.mailRefs],
    ),
    knowledgeRefs: [...first.knowledgeRefs, ...second.knowledgeRefs],
  };
}
