import type { MailSendInput } from "../../../shared/mail.ts";
import { hasTag } from "../../../shared/mailSignature.ts";
import { wordsOf } from "../imap/wordsOf.ts";

const MARKDOWN =
  /\*\*(?=\S)[^\n]+?\*\*|^#{1,6} \S|^```|^\s*\|?\s*:?-{3,}:?\s*\||\[[^\]\n]+\]\((?:https?:|mailto:)/m;
const BLOCK_TAG = /<(p|div|br|table|ul|ol|h[1-6]|html|body)\b[^<>]*>/i;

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
