import type { PlatformServer } from "./PlatformServer.ts";
import type { SentMessage, WrittenMessage } from "./SentMessage.ts";

const HOST = "slack.com";
const MAX_LENGTHS: Record<string, number> = { header: 150, section: 3000, context: 3000 };

interface Block {
  type: string;
  text?: { text: string };
  elements?: { text: string }[];
}

export class SlackStandIn {
  readonly botToken = "xoxb-slack-e6f7";
  /** A message in a thread has "channel/thread" for `to`. */
  readonly sent: SentMessage[] = [];
  /** Those whom the app may read, by id. */
  readonly users = new Map<string, string>();
  #events = 0;

  constructor(server: PlatformServer) {
    server.route(HOST, "GET /api/users.info", ({ query }) => {
      const name = this.users.get(query.user ?? "");
      return name ? { ok: true, user: { real_name: name } } : { ok: false, error: "missing_scope" };
    });
    server.route(HOST, "POST /api/auth.test", ({ headers }) =>
      headers.authorization === `Bearer ${this.botToken}`
        ? { ok: true }
        : { ok: false, error: "invalid_auth" },
    );
    server.route(HOST, "POST /api/chat.postMessage", ({ headers, json }) => {
      if (headers.authorization !== `Bearer ${this.botToken}`) return { ok: false, error: "invalid_auth" };
      const blocks: Block[] = json.blocks;
      if (!blocks.every(isValid)) return { ok: false, error: "invalid_blocks" };
      const textOf = (type: string) => {
        const block = blocks.find((each) => each.type === type);
        return block?.text?.text ?? block?.elements?.[0]?.text;
      };
      this.sent.push({
        to: json.thread_ts ? `${json.channel}/${json.thread_ts}` : json.channel,
        text: unescaped(textOf("section") ?? ""),
        title: textOf("header"),
        footer: textOf("context"),
      });
      return { ok: true, ts: `${this.sent.length}.000` };
    });
  }

  post({ from, text, group, forwarded }: WrittenMessage): object {
    const channel = group ?? `D${from}`;
    const ts = `${++this.#events}.000`;
    const written = asEvent(text);
    const said = group
      ? { text: `<@UTAVO> ${written}`, channel_type: "channel" }
      : { text: written, channel_type: "im" };
    const attachments = forwarded && [{ is_share: true, author_name: "Somebody", text: asEvent(forwarded) }];
    const event = { type: "message", user: from, ts, channel, ...said, ...(attachments && { attachments }) };
    return { type: "event_callback", event_id: `Ev${this.#events}`, event };
  }
}

function isValid({ type, text, elements }: Block): boolean {
  const shown = text?.text ?? elements?.[0]?.text ?? "";
  return shown.length > 0 && shown.length <= (MAX_LENGTHS[type] ?? 0);
}

const ESCAPES: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;" };

/** What somebody writes, with mentions already in Slack's own form, which puts all addresses into brackets, too. */
function asEvent(text: string): string {
  return text
    .replace(/<@\w+>|[&<>]/g, (sign) => ESCAPES[sign] ?? sign)
    .replace(/https?:\/\/\S+/g, "<$&>")
    .replace(/[\w.+-]+@[\w-]+\.[\w.-]+/g, "<mailto:$&|$&>");
}

function unescaped(text: string): string {
  return text.replaceAll("&lt;", "<").replaceAll("&gt;", ">").replaceAll("&amp;", "&");
}
