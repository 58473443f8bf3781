import { withoutBlankEdges } from "../../../../shared/takeOut.ts";
import { getI18n } from "../../../shell/i18n/language.ts";
import type { ChatInputDraft } from "../drafts/ChatInputDraft.ts";
import { knowledgeReferencePolicy } from "../references/KnowledgeReferencePolicy.ts";
import { citedMails, mailCitation, stripMailTokens } from "../references/mailReferences.ts";

/** The text that goes to the model: first the mails and pages that the draft cites, then what the user wrote. */
export function composeMessage({
  text,
  mailRefs,
  knowledgeRefs,
}: Pick<ChatInputDraft, "text" | "mailRefs" | "knowledgeRefs">): string {
  const instruction = withoutBlankEdges(knowledgeReferencePolicy.stripTokens(stripMailTokens(text)));
  const mails = citedMails(text, mailRefs);
  const order = instruction || getI18n().chat.mailOrder;
  const body = mails.length > 0 ? [...mails.map(mailCitation), order].join("\n\n") : instruction;
  const keys = knowledgeReferencePolicy.referencedKeys(text);
  const cited = knowledgeRefs.filter(({ kind, path }) => keys.has(knowledgeReferencePolicy.key(kind, path)));
  return knowledgeReferencePolicy.prependPrompt(cited, body);
}
