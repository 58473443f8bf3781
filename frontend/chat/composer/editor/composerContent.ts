import { mailKey } from "../../../../shared/mail.ts";
import type { ComposerMailReference } from "../../../conversations/chat/pendingInput.ts";
import { findSkillCalls } from "../../../run/skills/skillCalls.ts";
import { format, getI18n } from "../../../shell/i18n/language.ts";
import type { ChatInputDraft } from "../drafts/ChatInputDraft.ts";
import { knowledgeReferencePolicy } from "../references/KnowledgeReferencePolicy.ts";
import { mailToken, mailTokenReader, withMailsFirst } from "../references/mailReferences.ts";
import { composerReferenceChipFactory } from "./ComposerReferenceChipFactory.ts";
import { select } from "./caret.ts";
import { agentAvatars } from "./mentionedExperts.ts";

const POSSIBLE_REFERENCE = /(#邮件\(\d+\)|#知识库(?:目录)?\([^)]+\)|(?<=^|\s)@\S+)/;

/** The editor's text, with a token for each chip. */
export function serializeSkillComposer(root: Node): string {
  return textOf(root).replace(/\n$/, "");
}

/** The editor's text before the caret. Empty when the caret is not in the editor. */
export function textBeforeCaret(editor: HTMLElement): string {
  const { focusNode = null, focusOffset = 0 } = getSelection() ?? {};
  if (!focusNode || !editor.contains(focusNode)) return "";
  const range = document.createRange();
  range.selectNodeContents(editor);
  range.setEnd(focusNode, focusOffset);
  const before = range.cloneContents();
  // `textOf` adds a line break after each <div>. If the caret is in a <div>, that line break comes after the caret, so
  // it is removed again.
  return before.lastChild instanceof HTMLDivElement ? serializeSkillComposer(before) : textOf(before);
}

/**
 * Puts the caret behind the first `characters` of the text. Use this only right after `renderSkillComposer`, before
 * typing makes a <div> of any line.
 */
export function moveComposerCaret(editor: HTMLElement, characters: number): void {
  const range = document.createRange();
  range.setStart(editor, 0);
  let left = characters;
  for (const node of editor.childNodes) {
    if (left <= 0) break;
    const { length } = textOfInline(node);
    if (node instanceof Text) range.setStart(node, Math.min(left, length));
    else range.setStartAfter(node);
    left -= length;
  }
  editor.focus({ preventScroll: true });
  select(range);
}

function textOf(node: Node): string {
  let text = "";
  for (const child of node.childNodes) {
    if (child instanceof HTMLDivElement) {
      // The browser puts pasted lines into a <div> each, except for the first one.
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

/** Renders the draft's text into the editor. A token becomes a chip when the draft knows what it refers to. */
export function renderSkillComposer(root: HTMLElement, draft: ChatInputDraft): void {
  const { text, selectedSkills, mailRefs } = draft;
  const mailOf = mailTokenReader(mailRefs);
  const withReferences = (words: string) =>
    words
      .split(POSSIBLE_REFERENCE)
      .filter(Boolean)
      .map((part) => referenceChip(part, draft, mailOf(part)) ?? part);
  const content: (Node | string)[] = [];
  let end = 0;
  const skillNames = selectedSkills.map(({ name }) => name);
  for (const { 0: call, index, name } of findSkillCalls(text, skillNames)) {
    content.push(...withReferences(text.slice(end, index)), skillChip(name));
    end = index + call.length;
  }
  content.push(...withReferences(text.slice(end)));
  // Browsers do not show a single line break at the very end, so it gets a second one.
  if (text.endsWith("\n")) content.push("\n");
  root.replaceChildren(...content);
}

/**
 * The draft's mails in the order of their chips. Two mails can have the same token, so that the text alone does not say
 * which of their chips was deleted.
 */
export function mailsByChips(root: HTMLElement, { mailRefs }: ChatInputDraft): ChatInputDraft["mailRefs"] {
  if (mailRefs.length < 2) return mailRefs;
  const chips = [...root.querySelectorAll<HTMLElement>("[data-mail-key]")];
  const shown = chips.flatMap(
    ({ dataset }) => mailRefs.find((mail) => mailKey(mail) === dataset.mailKey) ?? [],
  );
  return withMailsFirst(shown, mailRefs);
}

function skillChip(skillName: string): HTMLElement {
  return composerReferenceChipFactory.create({
    data: { skillName },
    icon: "skill",
    label: `/${skillName}`,
  });
}

function referenceChip(
  token: string,
  draft: ChatInputDraft,
  mail: ComposerMailReference | undefined,
): HTMLElement | undefined {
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

/** Whether the text is empty, or has only chips so far, with no words behind them. */
export function awaitsWords({ text, selectedSkills }: ChatInputDraft): boolean {
  const words = text.replace(/#(?:邮件|知识库|知识库目录)\([^)]+\)/g, "");
  return (
    text === "" ||
    (words !== text && /^ *$/.test(words)) ||
    selectedSkills.some(({ name }) => words === `/${name} `)
  );
}
