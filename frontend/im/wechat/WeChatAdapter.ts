import { delay } from "../../shell/boot/backendHealth.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { BaseAdapter } from "../outbound/BaseAdapter.ts";
import type { DirectReplyContext, IMAdapterConfig, TavoMessage } from "../outbound/IMAdapter.ts";
import { plainTextOf } from "../outbound/plainTextOf.ts";
import { askPlatform } from "../outbound/platformFetch.ts";
import { contextTokens } from "./contextTokens.ts";
import {
  BASE_INFO,
  CONTEXT_TOKEN_STALE,
  iLinkUrl,
  makeILinkHeaders,
  parseWeChatCredentials,
  type WeChatCredentials,
} from "./iLinkApi.ts";

const log = createLogger("WeChat");

const PAUSE_BETWEEN_PIECES_MS = 300;
const FROM_BOT = 2;
const COMPLETE = 2;

/**
 * Answers WeChat users in plain text. The bot can write only to users who have written to it before, and WeChat has no
 * webhooks.
 */
export class WeChatAdapter extends BaseAdapter {
  readonly config: IMAdapterConfig = {
    platform: "wechat",
    displayName: "微信",
    maxLength: 3800,
    chunkMode: "newline",
    supportsMarkdown: false,
    supportsCard: false,
    skipThinkingAck: true,
  };

  formatOutbound({ content }: TavoMessage): object {
    return messageTo("", content, "");
  }

  /** For WeChat, `token` is the JSON text of the bot's login. */
  override async replyToChat(
    token: string,
    { chatId, contextToken }: DirectReplyContext,
    { title, content }: TavoMessage,
  ): Promise<{ messageId?: string }> {
    const credentials = parseWeChatCredentials(token);
    await contextTokens.load();
    const known = contextToken?.trim() || contextTokens.get(chatId);
    if (!known) {
      throw new Error(`[WeChat] No context_token for user ${chatId} — user must send a message first`);
    }
    const pieces = this.chunkContent(plainTextOf(title ? `${title}\n\n${content}` : content));
    log.info(`replying to ${chatId} (${pieces.length} chunk(s))`);
    let current: string = known;
    await this.sendInOrder(pieces, async (piece, place) => {
      if (place > 0) await delay(PAUSE_BETWEEN_PIECES_MS);
      current = await sendPiece(credentials, messageTo(chatId, piece, current));
    });
    return {};
  }
}

function messageTo(user: string, text: string, contextToken: string) {
  return {
    from_user_id: "",
    to_user_id: user,
    client_id: `tavo-${Date.now()}-${Math.random().toString(36).slice(2, 8)}`,
    message_type: FROM_BOT,
    message_state: COMPLETE,
    context_token: contextToken,
    item_list: [{ type: 1, text_item: { text } }],
  };
}

/**
 * If the user writes while he is being answered, WeChat gives him a new context token and refuses the old one. Returns
 * the token that was accepted, for the next piece of the answer.
 */
async function sendPiece(
  credentials: WeChatCredentials,
  message: ReturnType<typeof messageTo>,
): Promise<string> {
  let contextToken = message.context_token;
  for (let attempt = 1; attempt <= 2; attempt++) {
    const { ret, errmsg } = await post(credentials, { ...message, context_token: contextToken });
    if (typeof ret !== "number" || ret === 0) return contextToken;
    const latest = contextTokens.get(message.to_user_id);
    if (ret !== CONTEXT_TOKEN_STALE || !latest || latest === contextToken) {
      throw new Error(`[WeChat] sendmessage ret=${ret}: ${errmsg ?? ""}`);
    }
    contextToken = latest;
  }
  throw new Error(`[WeChat] sendmessage ret=${CONTEXT_TOKEN_STALE}: context_token expired`);
}

async function post(
  { baseurl, botToken }: WeChatCredentials,
  message: object,
): Promise<{ ret?: unknown; errmsg?: string }> {
  const response = await askPlatform(iLinkUrl(baseurl, "/ilink/bot/sendmessage"), {
    method: "POST",
    headers: makeILinkHeaders(botToken),
    body: JSON.stringify({ msg: message, base_info: BASE_INFO }),
  });
  if (!response.ok) throw new Error(`[WeChat] sendmessage HTTP ${response.status}`);
  const text = await response.text();
  try {
    return text.trim() ? JSON.parse(text) : {};
  } catch {
    throw new Error("[WeChat] sendmessage returned invalid JSON");
  }
}
