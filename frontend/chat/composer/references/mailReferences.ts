import type { ComposerMailReference } from "../../../conversations/chat/pendingInput.ts";

const MAIL_TOKEN = /#邮件\((\d+)\)/g;

export function mailToken(uid: number): string {
  return `#邮件(${uid})`;
}

export function citedMails(
  text: string,
  references: readonly ComposerMailReference[],
): ComposerMailReference[] {
  const uids = new Set([...text.matchAll(MAIL_TOKEN)].map(([, uid]) => Number(uid)));
  return references.filter(({ uid }) => uids.has(uid));
}

export function stripMailTokens(text: string): string {
  return text.replace(MAIL_TOKEN, "");
}

/** What the model needs to find the mail again. */
export function mailCitation({
  subject,
  from,
  date,
  accountId,
  mailbox,
  uid,
}: ComposerMailReference): string {
  return [
    "【引用邮件】",
    `主题：${subject}`,
    ...(from ? [`发件人：${from}`] : []),
    ...(date ? [`时间：${date}`] : []),
    `邮箱账户 ID：${accountId}`,
    `文件夹：${mailbox}`,
    `邮件 UID：${uid}`,
  ].join("\n");
}
