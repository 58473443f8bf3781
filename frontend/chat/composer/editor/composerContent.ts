import { mailKey } from "../../../../shared/mail.ts";
import type { ComposerMailReference } from "../../../conversations/chat/pendingInput.ts";
import { format, getI18n } from "../../../shell/i18n/language.ts";
import type { ChatInputDraft } from "../drafts/ChatInputDraft.ts";
import { knowledgeReferencePolicy } from "../references/KnowledgeReferencePolicy.ts";
import { mailToken, mailTokenReader, withMailsFirst } from "../references/mailReferences.ts";
import { composerReferenceChipFactory } from "./ComposerReferenceChipFactory.ts";
import { agentAvatars } from "./mentionedExperts.ts";

const POSSIBLE_TOKEN = /(\/[a-z\d-]+|#邮件\(\d+\)|#知识库(?:目录)?\([^)]+\)|(?<=^|\s)@\S+)/i;

/** The editor's text, with a token for each chip. */
export function serializeSkillComposer(root: Node): string {
  return textOf(root).replace(/\n$/, "");
}

function textOf(node: Node): string {
  let text = "";
  for (const child of node.childNodes) {
    if (child instanceof HTMLDivElement) {
      // Pasted lines stand in blocks of their own, behind a first line that does not.
      text += `${text && !text.endsWith("\n") ? "\n" : ""}${serializeSkillComposer(child)}\n`;
    } else {
      text += textOfInline(child);
    }
  }
  return text;
}

function textOfInline(node: Node): string {
  if (node instanceof Text) return node.data;
  if (node instanceof HTMLBRElement) return "\n";
  if (!(node instanceof HTMLElement)) return "";
  const { skillName, agentName, mailUid, knowledgePath, knowledgeKind } = node.dataset;
  if (skillName) return `/${skillName}`;
  if (agentName) return `@${agentName}`;
  if (mailUid) return mailToken(Number(mailUid));
  if (!knowledgePath) return textOf(node);
  return knowledgeReferencePolicy.token(
    knowledgePath,
    knowledgeKind === "directory" ? "directory" : "document",
  );
}

/** Builds the editor's content anew; a token becomes a chip when the draft knows what it means. */
export function renderSkillComposer(root: HTMLElement, draft: ChatInputDraft): void {
  const parts = draft.text.split(POSSIBLE_TOKEN);
  // A line break at the very end shows only in front of another one.
  if (draft.text.endsWith("\n")) parts.push("\n");
  const mailOf = mailTokenReader(draft.mailRefs);
  root.replaceChildren(...parts.filter(Boolean).map((part) => chipFor(part, draft, mailOf(part)) ?? part));
}

/** The draft's mails in the order of the editor's chips: the text alone does not say which chip was deleted. */
export function mailsByChips(root: HTMLElement, { mailRefs }: ChatInputDraft): ChatInputDraft["mailRefs"] {
  if (mailRefs.length < 2) return mailRefs;
  const chips = [...root.querySelectorAll<HTMLElement>("[data-mail-key]")];
  const shown = chips.flatMap(
    ({ dataset }) => mailRefs.find((mail) => mailKey(mail) === dataset.mailKey) ?? [],
  );
  return withMailsFirst(shown, mailRefs);
}

function chipFor(
  token: string,
  draft: ChatInputDraft,
  mail: ComposerMailReference | undefined,
): HTMLElement | undefined {
  const skill = draft.selectedSkills.find(({ name }) => token === `/${name}`);
  if (skill) {
    return composerReferenceChipFactory.create({
      data: { skillName: skill.name },
      icon: "skill",
      label: token,
    });
  }
  const avatar = token.startsWith("@") ? agentAvatars.get(token.slice(1)) : undefined;
  if (avatar !== undefined) {
    return composerReferenceChipFactory.create({
      data: { agentName: token.slice(1) },
      icon: "bot",
      avatar,
      label: token,
    });
  }
  if (mail) {
    return composerReferenceChipFactory.create({
      data: { mailUid: String(mail.uid), mailKey: mailKey(mail) },
      icon: "mail",
      label: mail.subject,
    });
  }
  const page = draft.knowledgeRefs.find(
    ({ path, kind }) => token === knowledgeReferencePolicy.token(path, kind),
  );
  if (!page) return undefined;
  const isFolder = page.kind === "directory";
  return composerReferenceChipFactory.create({
    data: { knowledgePath: page.path, knowledgeKind: page.kind },
    icon: isFolder ? "folder" : "document",
    label: isFolder
      ? format(getI18n().chatExtras.composer.knowledgeDirectoryLabel, { title: page.title })
      : page.title,
  });
}

/** Whether the text is empty, or nothing has been written behind its chips yet. */
export function awaitsWords({ text, selectedSkills }: ChatInputDraft): boolean {
  const words = text.replace(/#(?:邮件|知识库|知识库目录)\([^)]+\)/g, "");
  return (
    text === "" ||
    (words !== text && /^ *$/.test(words)) ||
    selectedSkills.some(({ name }) => words === `/${name} `)
  );
}
