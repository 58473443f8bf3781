/*
 * Formats messages as WeCom Markdown and sends them to a single user or to a group chat.
 * replyToChat chooses the endpoint and the recipient fields once, then sends the pieces of the
 * message in order through the module's post. markdownOf builds the text for sending as well as
 * for measuring the frame, so a change to the layout reaches both. Problems with the agent id or
 * the answer surface as errors, most of them with translated texts.
 */
import { format, getTexts } from "../../shell/i18n/language.ts";
import { imChannelTexts } from "../../shell/i18n/texts/imChannel.ts";
import { BaseAdapter, codedRefusal, recordIn } from "./BaseAdapter.ts";
import type { DirectReplyContext, IMAdapterConfig, TavoMessage } from "./IMAdapter.ts";
import { askPlatform } from "./platformFetch.ts";
import { platformHosts } from "./platformHosts.ts";

export class WecomAdapter extends BaseAdapter {
  readonly config: IMAdapterConfig = {
    platform: "wecom",
    displayName: "企业微信",
    // Counted in bytes.
    maxLength: 4096,
    chunkMode: "newline",
    supportsMarkdown: true,
    supportsCard: false,
  };

  protected override get splitMark() {
    return { mark: { text: "...", room: 20 }, joinsRest: true };
  }

  formatOutbound(message: TavoMessage): object {
    return { msgtype: "markdown", markdown: { content: markdownOf(message) } };
  }

  /**
   * In UTF-8 most Chinese characters take three bytes, so 4096 bytes hold about 1365 of them.
   */
  protected override sizeOf(text: string): number {
    return new TextEncoder().encode(text).length;
  }

  /**
   * The size of everything around the content: the title "Hi" adds 8 bytes and the footer "ok"
   * adds 6, line breaks included, which makes 14.
   */
  protected override frameSizeOf(message: TavoMessage): number {
    return this.sizeOf(markdownOf({ ...message, content: "" }));
  }

  protected override refusalIn({ errcode, errmsg }: Record<string, unknown>): string | undefined {
    return codedRefusal(errcode, errmsg, "errcode");
  }

  /** Nothing is left to check: the caller has a token, and WeCom gives one only for the right credentials. */
  async checkAccess(): Promise<void> {}

  override async replyToChat(
    token: string,
    context: DirectReplyContext,
    message: TavoMessage,
  ): Promise<{ messageId?: string }> {
    const isUser = context.receiveIdType === "open_id";
    const path = isUser ? "message/send" : "appchat/send";
    // For a user, agentIdOf throws here on a missing or malformed id, before any piece has been
    // sent.
    const target = isUser
      ? { touser: context.chatId, agentid: agentIdOf(context) }
      : { chatid: context.chatId };
    await this.sendInOrder(this.piecesOf(message, "last"), (piece) =>
      post(path, token, { ...target, ...this.formatOutbound(piece) }),
    );
    return {};
  }
}

function agentIdOf({ agentId = "" }: DirectReplyContext): number {
  if (!agentId.trim()) throw new Error(`[WeCom] ${getTexts(imChannelTexts).agentIdMissing}`);
  // Number alone would also accept "1e3" or "0x10". The pattern admits only decimal digits with an
  // optional sign and outer spaces, so " 1000002 " gives 1000002. Anything else becomes NaN, which
  // the next check refuses, like numbers too large to be exact.
  const id = /^\s*[+-]?\d+\s*$/.test(agentId) ? Number(agentId) : Number.NaN;
  if (!Number.isSafeInteger(id)) throw new Error(`[WeCom] ${getTexts(imChannelTexts).agentIdInvalid}`);
  return id;
}

function markdownOf({ title, content, footer }: TavoMessage): string {
  return (title ? `### ${title}\n\n` : "") + content + (footer ? `\n\n> ${footer}` : "");
}

async function post(path: string, token: string, body: object): Promise<void> {
  const url = `${platformHosts.wecom}/cgi-bin/${path}?access_token=${encodeURIComponent(token)}`;
  const response = await askPlatform(url, {
    method: "POST",
    headers: { "Content-Type": "application/json" },
    body: JSON.stringify(body),
  });
  const text = await response.text();
  if (!response.ok) throw failed(`HTTP ${response.status}: ${text}`);
  const { errcode, errmsg, invaliduser } = recordIn(text);
  const texts = getTexts(imChannelTexts);
  // Without invalid users this is the word "undefined", so it may be used only where `invaliduser`
  // has been checked.
  const users = String(invaliduser);
  const refusal = codedRefusal(errcode, errmsg, "errcode");
  if (refusal !== undefined) {
    throw failed(refusal + (invaliduser ? format(texts.invalidUsers, { users }) : ""));
  }
  // Even an answer without a refusal can name users whom the message did not reach, and that
  // counts as a failure too.
  if (invaliduser) throw new Error(`[WeCom] ${format(texts.onlyInvalidUsers, { users })}`);
}

function failed(reason: string): Error {
  return new Error(`[WeCom] ${format(getTexts(imChannelTexts).pushFailed, { reason })}`);
}
