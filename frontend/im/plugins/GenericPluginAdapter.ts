import { getDesktopFetch } from "../../shell/api/proxyFetch.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { BaseAdapter, codedRefusal } from "../outbound/BaseAdapter.ts";
import type { DirectReplyContext, IMAdapterConfig, TavoMessage } from "../outbound/IMAdapter.ts";
import { plainTextOf } from "../outbound/plainTextOf.ts";
import { askPlatform } from "../outbound/platformFetch.ts";
import {
  basicAuthorization,
  type IMPluginConfig,
  type IMPluginManifest,
  replaceTemplateVars,
  valueAt,
} from "./IMPluginManifest.ts";

const log = createLogger("GenericPlugin");

const DEFAULT_MAX_LENGTH = 20_000;
/**
 * A smaller `maxLength` in a manifest is ignored: it would leave no room beside the mark that says that another piece
 * follows.
 */
const SHORTEST_MAX_LENGTH = 9;
const LONGEST_PLAIN_TEXT = 3000;
const COLORS = { success: "#36a64f", warning: "#ff9800", danger: "#e53935", info: "#2196f3" };

/** Sends messages to a plugin's platform in the way that the plugin's manifest describes. */
export class GenericPluginAdapter extends BaseAdapter {
  readonly config: IMAdapterConfig;
  readonly #manifest: IMPluginManifest;
  readonly #userConfig: IMPluginConfig;

  constructor(manifest: IMPluginManifest, userConfig: IMPluginConfig) {
    super();
    const { platform, displayName, maxLength = 0, chunkMode = "newline", capabilities } = manifest;
    this.#manifest = manifest;
    this.#userConfig = userConfig;
    this.config = {
      platform,
      displayName,
      maxLength:
        Number.isInteger(maxLength) && maxLength >= SHORTEST_MAX_LENGTH ? maxLength : DEFAULT_MAX_LENGTH,
      chunkMode,
      supportsMarkdown: capabilities.markdown,
      supportsCard: capabilities.card,
      supportsMessageUpdate: capabilities.messageUpdate,
    };
  }

  formatOutbound({ content, title, color = "info", footer }: TavoMessage): object {
    if (!title && content.length <= LONGEST_PLAIN_TEXT) return { text: content };
    return {
      text: title ?? "",
      attachments: [
        { ...(title && { title }), text: content, color: COLORS[color], ...(footer && { footer }) },
      ],
    };
  }

  protected override piecesOf(message: TavoMessage, footerOn: "every" | "last"): TavoMessage[] {
    const content = this.config.supportsMarkdown ? message.content : plainTextOf(message.content);
    return super.piecesOf({ ...message, content }, footerOn);
  }

  override async replyToChat(
    token: string,
    { chatId }: DirectReplyContext,
    message: TavoMessage,
  ): Promise<{ messageId?: string }> {
    let sent = {};
    await this.sendInOrder(this.piecesOf(message, "last"), async ({ content, title = "" }) => {
      const { botId = "" } = this.#userConfig;
      sent = await this.#post({ token, chatId, content, title, botId });
    });
    return sent;
  }

  async #post(variables: Record<string, string> & { token: string }): Promise<{ messageId?: string }> {
    const { platform, send, auth } = this.#manifest;
    if (!send) throw new Error(`[${platform}] No send config in manifest`);
    const { url, method = "POST", bodyTemplate, responseMessageIdPath } = send;
    const headers = new Headers({ "Content-Type": "application/json" });
    const ownHeaders = replaceTemplateVars(send.headers ?? {}, variables);
    for (const [name, value] of Object.entries(ownHeaders)) headers.set(name, value);
    if (auth?.type === "basic") headers.set("Authorization", basicAuthorization(this.#userConfig));
    else if (!headers.has("Authorization")) headers.set("Authorization", `Bearer ${variables.token}`);
    log.info(`${platform}: POST ${url}`);
    const body = JSON.stringify(replaceTemplateVars(bodyTemplate, variables));
    const response = await askPlatform(url, { method, headers, body });
    if (!response.ok) {
      throw new Error(`[${platform}] Reply failed: HTTP ${response.status}: ${await response.text()}`);
    }
    const answer = await response.json();
    const refusal = codedRefusal(answer?.code, answer?.msg || answer?.message || "unknown");
    if (refusal !== undefined) throw new Error(`[${platform}] Reply error: ${refusal}`);
    if (!responseMessageIdPath) return {};
    return { messageId: String(valueAt(answer, responseMessageIdPath) ?? "") };
  }
}

/** Gets an access token for a channel's credentials, and its expiry time, from the address in the manifest. */
export async function fetchManifestToken(
  { platform, auth }: IMPluginManifest,
  appId: string,
  appSecret: string,
): Promise<{ token: string; expiresAt: number }> {
  if (!auth?.tokenUrl) throw new Error("No tokenUrl in manifest");
  const { tokenPath = "access_token", expiresPath = "expire" } = auth;
  const template = auth.bodyTemplate ?? { app_id: "{{appId}}", app_secret: "{{appSecret}}" };
  const fetchOutside = await getDesktopFetch();
  const response = await fetchOutside(auth.tokenUrl, {
    method: "POST",
    headers: { "Content-Type": "application/json" },
    body: JSON.stringify(replaceTemplateVars(template, { appId, appSecret, token: "" })),
  });
  if (!response.ok) throw new Error(`[${platform}] Token fetch failed: HTTP ${response.status}`);
  const answer: unknown = await response.json();
  const token = valueAt(answer, tokenPath);
  if (!token) throw new Error(`[${platform}] Token not found at path: ${tokenPath}`);
  const lifetimeSeconds = Number(valueAt(answer, expiresPath) ?? 7200);
  return { token: String(token), expiresAt: Date.now() + lifetimeSeconds * 1000 };
}
