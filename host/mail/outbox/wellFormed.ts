import { Failure } from "../../../shared/failures/Failure.ts";
import type { MailSendInput } from "../../../shared/mail.ts";
import { hasTag } from "../../../shared/mailSignature.ts";
import { wordsOf } from "../imap/wordsOf.ts";

const WHOSE =
  "the|your|my|our|customer'?s?|client'?s?|buyer'?s?|recipient'?s?|contact'?s?|sender'?s?|company|first|last|full|job|phone|ihre?n?|votre|su|tu";
const WHAT =
  "name|surname|title|position|company|contact|customer|client|recipient|person|number|address|e-?mail|phone|website|signature|product|date|firma|nom|nombre|empresa";
const ENGLISH = `(?:insert|enter|add) [^\\]}>]{1,40}|(?:(?:${WHOSE})[ _]+){0,3}(?:${WHAT})(?:[ _]+(?:here|${WHAT}))?`;
const CHINESE =
  "(?:您的|你的|客户的?|对方的?|收件人的?|联系人的?|请?填写|请?填入|插入|公司)(?:姓名|名字|名称|称呼|职位|电话|公司|公司名|公司名称|邮箱|地址)|姓名|名字";

/** A link's "[name](address)" is none, nor is "【公司名称】" at the beginning of a line: it heads what follows. */
const PLACEHOLDER = new RegExp(
  `\\{\\{[^{}\\n]{1,60}\\}\\}|\\[(?:${ENGLISH}|${CHINESE})\\](?!\\()|[{<](?:${ENGLISH}|${CHINESE})[}>]|(?<=[^\\n])【(?:${CHINESE})】`,
  "i",
);

const MARKDOWN =
  /\*\*(?=\S)[^\n]+?\*\*|^#{1,6} \S|^```|^\s*\|?\s*:?-{3,}:?\s*\||\[[^\]\n]+\]\((?:https?:|mailto:)/m;
const BLOCK_TAG = /<(p|div|br|table|ul|ol|h[1-6]|html|body)\b[^<>]*>/i;

/** A mail with a gap in it makes a worse impression than none. */
export function refusePlaceholders({ subject, text = "", html = "" }: MailSendInput): void {
  const words = [html, text].map((part) => (BLOCK_TAG.test(part) ? part.replace(/<[^<>]*>/g, " ") : part));
  for (const part of [subject, ...words]) {
    const [found] = PLACEHOLDER.exec(part) ?? [];
    if (found) throw new Failure("mail.placeholder", { text: found });
  }
}

/** Models put Markdown or HTML into the plain text, and plain text into the HTML. The reader is to see no signs of it. */
export async function wellFormed(mail: MailSendInput): Promise<MailSendInput> {
  const { text, html } = mail;
  if (html && hasTag(html)) return mail;
  const written = html?.trim() ? html : (text ?? "");
  if (BLOCK_TAG.test(written)) return withHtml(mail, written);
  if (MARKDOWN.test(written)) return withHtml(mail, await renderMarkdown(written));
  return { ...mail, text: written, html: undefined };
}

async function withHtml(mail: MailSendInput, html: string): Promise<MailSendInput> {
  return { ...mail, html, text: await wordsOf({ html }, { links: true }) };
}

async function renderMarkdown(text: string): Promise<string> {
  const [{ default: MarkdownIt }, { default: cjkFriendly }] = await Promise.all([
    import("markdown-it"),
    import("markdown-it-cjk-friendly"),
  ]);
  const markdown = new MarkdownIt({ html: false, breaks: true }).use(cjkFriendly);
  markdown.renderer.rules.table_open = () =>
    '<table border="1" cellpadding="6" style="border-collapse: collapse">\n';
  return markdown.render(text).trim();
}
