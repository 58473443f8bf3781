import { invoke } from "../../shell/api/invoke.ts";
import { getDesktopFetch } from "../../shell/api/proxyFetch.ts";
import { format, getTexts } from "../../shell/i18n/language.ts";
import { imChannelTexts } from "../../shell/i18n/texts/imChannel.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { failureText } from "../../shell/toasts/showFailure.ts";
import { openReceiver } from "../inbound/webhookReceiver.ts";
import type { ChannelStatus } from "../store/IMChannel.ts";
import { basicAuthorization, replaceTemplateVars } from "./IMPluginManifest.ts";
import type { LoadedPlugin } from "./loadIMPlugins.ts";

const log = createLogger("Heartbeat");

const DEFAULT_INTERVAL_MS = 10_000;
const LONGEST_WAIT_MS = 5 * 60_000;
const QUIET_FROM = 3;

/** Keeps a plugin's platform informed of the address to which it posts messages for this computer. */
export class PluginHeartbeat {
  readonly #plugin: LoadedPlugin;
  readonly #onChange: () => void;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #isStopped = false;
  /**
   * The address for incoming messages that the platform has accepted last. While it stays the same, the platform is not
   * told again.
   */
  #lastPath: string | undefined;
  #failures = 0;
  status: ChannelStatus = "connecting";
  /** Why the platform could not be told where to post its messages, in words for the user. */
  failure: string | undefined;

  /** `onChange` is called when the platform has accepted the address, and after each failure. */
  constructor(plugin: LoadedPlugin, onChange: () => void) {
    this.#plugin = plugin;
    this.#onChange = onChange;
    void this.#tick();
  }

  stop(): void {
    this.#isStopped = true;
    clearTimeout(this.#timer);
  }

  async #tick(): Promise<void> {
    const { platform, heartbeat } = this.#plugin.manifest;
    const interval = heartbeat?.intervalMs || DEFAULT_INTERVAL_MS;
    let wait = interval;
    try {
      const isNew = await this.#register();
      if (this.#failures > 0) log.info(`${platform}: recovered after ${this.#failures} failures`);
      if (isNew || this.#failures > 0) this.#show("connected");
      this.#failures = 0;
    } catch (error) {
      this.#failures++;
      wait = Math.min(interval * 2 ** this.#failures, Math.max(interval, LONGEST_WAIT_MS));
      const level = this.#failures > QUIET_FROM ? "debug" : "warn";
      log[level](`${platform}: ${failureText(error)} (next in ${wait / 1000}s)`);
      this.#show("error", format(getTexts(imChannelTexts).heartbeatFailed, { reason: failureText(error) }));
    }
    if (!this.#isStopped) this.#timer = setTimeout(() => void this.#tick(), wait);
  }

  #show(status: ChannelStatus, failure?: string): void {
    this.status = status;
    this.failure = failure;
    if (!this.#isStopped) this.#onChange();
  }

  /** Tells the platform the current address. Returns false if it knows that address already. */
  async #register(): Promise<boolean> {
    const { manifest, config } = this.#plugin;
    const { heartbeat, platform } = manifest;
    if (!heartbeat) return false;
    const { botId, clientId = "", clientSecret = "" } = config;
    if (!botId) throw new Error("the plugin's config.json has no botId");
    const localIp = await invoke<string | null>("get_local_ip");
    if (!localIp) throw new Error("cannot determine local IP");
    const { port, token } = await openReceiver();
    const body: Record<string, unknown> = {
      ...replaceTemplateVars(heartbeat.bodyTemplate, {
        botId: String(botId),
        localIp,
        port: String(port),
        appId: clientId,
        appSecret: clientSecret,
        token: "",
      }),
    };
    if (body.notification_url) {
      const address = String(body.notification_url);
      const query = new URLSearchParams({ platform, token });
      body.notification_url = `${address}${address.includes("?") ? "&" : "?"}${query}`;
    }
    const path = String(body.notification_url || `${localIp}:${port}`);
    if (path === this.#lastPath) return false;
    const hasLogin = heartbeat.authType === "basic" && clientId && clientSecret;
    const fetchOutside = await getDesktopFetch();
    const response = await fetchOutside(heartbeat.url, {
      method: "POST",
      headers: {
        "Content-Type": "application/json",
        ...(hasLogin && { Authorization: basicAuthorization(config) }),
      },
      body: JSON.stringify(body),
    });
    const text = await response.text();
    if (!response.ok) throw new Error(`HTTP ${response.status}: ${text}`);
    if (JSON.parse(text).code !== 0) throw new Error(`API response: ${text}`);
    this.#lastPath = path;
    log.info(`${platform}: registered → ${localIp}:${port}`);
    return true;
  }
}
