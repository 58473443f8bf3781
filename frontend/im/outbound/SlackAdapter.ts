/*
 * Turns messages into Slack's blocks and exchanges them with Slack's web API through askPlatform.
 * For a reply, replyToChat sends the pieces of the message one after another: formatOutbound
 * builds the blocks of a piece, and the module's post delivers them. The text that is sent and the
 * size that sizeOf reports both come from toMrkdwn, so they agree. The adapter keeps no state
 * between calls, and the token is passed in.
 */
import { givenText, recordOf } from "../../../shared/looseValues.ts";
import { BaseAdapter, recordIn } from "./BaseAdapter.ts";
import type { DirectReplyContext, IMAdapterConfig, TavoMessage } from "./IMAdapter.ts";
import { askPlatform } from "./platformFetch.ts";
import { platformHosts } from "./platformHosts.ts";

const MAX_TITLE_LENGTH = 150;

export class SlackAdapter extends BaseAdapter {
  readonly config: IMAdapterConfig = {
    platform: "slack",
    displayName: "Slack",
    // Counted in characters of one section, after the conversion to Slack's format.
    maxLength: 3000,
    chunkMode: "newline",
    supportsMarkdown: false,
    supportsCard: true,
    supportsMessageUpdate: true,
  };

  formatOutbound({ title, content, footer }: TavoMessage): { blocks: object[] } {
    const header = { type: "plain_text", text: shortened(title ?? "") };
    const note = { type: "mrkdwn", text: footer };
    return {
      blocks: [
        ...(title ? [{ type: "header", text: header }] : []),
        { type: "section", text: { type: "mrkdwn", text: toMrkdwn(content) } },
        ...(footer ? [{ type: "context", elements: [note] }] : []),
      ],
    };
  }

  /**
   * Escaping makes text longer: `&` counts here as the five characters of `&amp;`, so the raw
   * length would be too small.
   */
  protected override sizeOf(text: string): number {
    return toMrkdwn(text).length;
  }

  async checkAccess(token: string): Promise<void> {
    await post("auth.test", token, {});
  }

  async resolveUserName(token: string, userId: string): Promise<string | undefined> {
    // The request names no HTTP method, so askPlatform takes it as harmless and repeats it even
    // after a status such as 500.
    const url = `${platformHosts.slack}/api/users.info?user=${encodeURIComponent(userId)}`;
    const response = await askPlatform(url, { headers: { Authorization: `Bearer ${token}` } });
    const { profile, real_name, name } = recordOf(recordIn(await response.text()).user);
    const { display_name } = recordOf(profile);
    return givenText(display_name) ?? givenText(real_name) ?? givenText(name);
  }

  override async replyToChat(
    token: string,
    { chatId, threadTs }: DirectReplyContext,
    message: TavoMessage,
  ): Promise<{ messageId?: string }> {
    // Each piece overwrites this, so the caller gets the id of the last piece, or undefined if
    // that answer had no `ts`.
    let messageId: string | undefined;
    await this.sendInOrder(this.piecesOf(message, "last"), async (piece) => {
      const thread = threadTs ? { thread_ts: threadTs } : {};
      const body = { channel: chatId, ...this.formatOutbound(piece), ...thread };
      messageId = await post("chat.postMessage", token, body);
    });
    return { messageId };
  }
}

/** Converts Markdown to Slack's own format, in which `&`, `<` and `>` are control characters. */
function toMrkdwn(markdown: string): string {
  // The order matters. `<br>` has to go before its brackets are escaped, and `&` is escaped first,
  // or `&lt;` would turn into `&amp;lt;`. Links come after the escaping, so that the `<` and `>`
  // put around them stay control characters.
  return (
    markdown
      .replace(/<br ?\/?>/gi, " ")
      .replaceAll("&", "&amp;")
      .replaceAll("<", "&lt;")
      .replaceAll(">", "&gt;")
      // At the beginning of a line, the `>` of ">500 pcs" would make the line a quotation, so it becomes a similar
      // character.
      .replace(/^&gt;(?! )(?=[A-Z\p{Sc}=]{0,4} ?\d)/gmu, "＞")
      .replace(/^#{1,3} (.*)$/gm, (_, heading: string) => `*${heading.replaceAll("**", "")}*`)
      .replace(/\*\*(.+?)\*\*/g, "*$1*")
      // The address of a link may itself contain brackets, as in "catalogue(1).pdf".
      .replace(/\[([^\]]+)\]\(([^()]*(?:\([^()]*\)[^()]*)*)\)/g, "<$2|$1>")
      .replace(/~~(.+?)~~/g, "~$1~")
      .replace(/^- /gm, "• ")
  );
}

function shortened(title: string): string {
  // Splits by code points, while the limit counts UTF-16 units. With 149 letters and an emoji of
  // two units, the length is 151, so the whole emoji goes and 149 remain, never half of it.
  const characters = Array.from(title);
  while (characters.join("").length > MAX_TITLE_LENGTH) characters.pop();
  return characters.join("");
}

async function post(method: string, token: string, body: object): Promise<string | undefined> {
  const response = await askPlatform(`${platformHosts.slack}/api/${method}`, {
    method: "POST",
    headers: { "Content-Type": "application/json; charset=utf-8", Authorization: `Bearer ${token}` },
    body: JSON.stringify(body),
  });
  const text = await response.text();
  if (!response.ok) throw new Error(`[Slack] Reply failed: HTTP ${response.status}: ${text}`);
  const { ok, error, ts } = recordIn(text);
  // Slack reports most refusals with HTTP 200 and `ok: false`, so the status alone proves nothing.
  if (ok !== true) throw new Error(`[Slack] Reply error: ${error || "unknown"}`);
  return typeof ts === "string" ? ts : undefined;
}
