import type { ChatFileAttachment, ChatImageAttachment } from "../../../../shared/conversationFiles.ts";
import type {
  ComposerKnowledgeReference,
  ComposerMailReference,
} from "../../../conversations/chat/pendingInput.ts";
import { mailsOfTokens, withMailsFirst } from "../references/mailReferences.ts";

/** What the composer holds and has not sent yet. A change makes a new object. */
export interface ChatInputDraft {
  /** Mails, pages and skills that the user refers to stand in the text as tokens, such as "#邮件(12)". */
  text: string;
  images: readonly ChatImageAttachment[];
  files: readonly ChatFileAttachment[];
  /**
   * What the tokens in the text may refer to. An entry stays when its token is deleted, since undoing the deletion
   * brings back only the token.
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
