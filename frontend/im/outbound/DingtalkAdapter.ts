import { format, getTexts } from "../../shell/i18n/language.ts";
import { imChannelTexts } from "../../shell/i18n/texts/imChannel.ts";
import { BaseAdapter, codedRefusal, recordIn } from "./BaseAdapter.ts";
import type { DirectReplyContext, IMAdapterConfig, TavoMessage } from "./IMAdapter.ts";
import { askPlatform } from "./platformFetch.ts";
import { platformHosts } from "./platformHosts.ts";

export class DingtalkAdapter extends BaseAdapter {
  readonly config: IMAdapterConfig = {
    platform: "dingtalk",
    displayName: "钉钉",
    maxLength: 20_000,
    chunkMode: "newline",
    supportsMarkdown: true,
    supportsCard: false,
  };

  formatOutbound(message: TavoMessage): object {
    return { msgtype: "markdown", markdown: markdownOf(message) };
  }

  /** Outside of tables, DingTalk shows a line break only if two blanks stand before it. */
  protected override piecesOf(message: TavoMessage, footerOn: "every" | "last"): TavoMessage[] {
    const content = message.content.replace(/(?<![\n|])\n(?![\n|])/g, "  \n");
    return super.piecesOf({ ...message, content }, footerOn);
  }

  protected override frameSizeOf(message: TavoMessage): number {
    return markdownOf({ ...message, content: "" }).text.length;
  }

  protected override refusalIn({ errcode, errmsg }: Record<string, unknown>): string | undefined {
    return codedRefusal(errcode, errmsg, "errcode");
  }

  /** Nothing is left to check: the caller has a token, and DingTalk gives one only for the right credentials. */
  async checkAccess(): Promise<void> {}

  override async replyToChat(
    token: string,
    { chatId, receiveIdType, robotCode: givenCode }: DirectReplyContext,
    message: TavoMessage,
  ): Promise<{ messageId?: string }> {
    const robotCode = givenCode?.trim();
    if (!robotCode) throw new Error(`[DingTalk] ${getTexts(imChannelTexts).robotCodeMissing}`);
    const isUser = receiveIdType === "open_id";
    const path = isUser ? "oToMessages/batchSend" : "groupMessages/send";
    const target = isUser ? { userIds: [chatId] } : { openConversationId: chatId };
    await this.sendInOrder(this.piecesOf(message, "last"), (piece) => {
      const msgParam = JSON.stringify(markdownOf(piece));
      return post(path, token, { robotCode, ...target, msgKey: "sampleMarkdown", msgParam });
    });
    return {};
  }
}

function markdownOf({ title, content, footer }: TavoMessage): { title: string; text: string } {
  const heading = title ? `### ${title}\n\n` : "";
  const ending = footer ? `\n\n---\n${footer}` : "";
  return { title: title || "Tavo AI", text: heading + content + ending };
}

async function post(path: string, token: string, body: object): Promise<void> {
  const response = await askPlatform(`${platformHosts.dingtalk}/v1.0/robot/${path}`, {
    method: "POST",
    headers: { "Content-Type": "application/json", "x-acs-dingtalk-access-token": token },
    body: JSON.stringify(body),
  });
  const text = await response.text();
  if (!response.ok) {
    throw failed(`HTTP ${response.status}${text && `: ${text}`}`);
  }
  const { success, code, message } = recordIn(text);
  const refusal = success === false ? String(message || `code=${code}`) : codedRefusal(code, message);
  if (refusal !== undefined) throw failed(refusal);
}

function failed(reason: string): Error {
  return new Error(`[DingTalk] ${format(getTexts(imChannelTexts).pushFailed, { reason })}`);
}
