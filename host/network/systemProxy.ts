import { matchesGlob } from "node:path/posix";
import { ProxyScript } from "./ProxyScript.ts";
import { type ProxySettings, readProxySettings, settingsFromVariables } from "./proxySettings.ts";
import { nameProxyToCommands } from "./proxyVariables.ts";

/** How long the system's proxy settings count as fresh. People switch their proxy on and off while they work. */
const FRESH_MS = 5000;

/**
 * Commands can be told only one proxy for all addresses: the one that the proxy script names for this site. Nearly
 * every script names one for it, even that of a VPN program, which lets most other sites be reached directly.
 */
const OFTEN_PROXIED = new URL("https://www.google.com");
/**
 * Commands can't be told which addresses a proxy script leaves out. So they reach these hosts, which mostly belong to
 * the local network, without the proxy.
 */
const INNER_HOSTS = ["10.*", "172.16.0.0/12", "192.168.*", "*.local"];

/**
 * Finds the proxies for an address, in the order in which to try them; "" means a direct connection. `isLost` says that
 * the last answer for this address led nowhere.
 */
export type FindProxies = (address: URL, isLost?: boolean) => Promise<string[]>;

/** Finds the proxy that the user's browser would take. Requests to this computer never take one. */
export function systemProxy(read = readProxySettings, freshMs = FRESH_MS): FindProxies {
  let settings: ProxySettings = settingsFromVariables() ?? { exceptions: [] };
  // Don't wait for the first request to an outside host: if the model runs on this computer, the agent's first command
  // may come before that.
  nameProxyToCommands(settings);
  let script: ProxyScript | undefined;
  let reading: Promise<void> | undefined;
  let readAt = Number.NEGATIVE_INFINITY;

  const refresh = async () => {
    settings = await read().catch(() => settings);
    const isKnown = script?.address === settings.script;
    if (!isKnown) script = settings.script ? new ProxyScript(settings.script) : undefined;
    void tellCommands(false, isKnown ? script?.renew() : undefined);
    readAt = performance.now();
    reading = undefined;
  };

  const tellCommands = async (isLost: boolean, renewal?: Promise<void>) => {
    await renewal;
    const scripted = await script?.proxiesFor(OFTEN_PROXIED, isLost);
    const [proxy] = scripted ?? [];
    nameProxyToCommands(scripted ? { http: proxy, https: proxy, exceptions: INNER_HOSTS } : settings);
  };

  return async (address, isLost = false) => {
    const { hostname, protocol } = address;
    // Refresh the settings also for requests to this computer: if the model runs here, there may be no other request
    // before the agent's next command, which needs the present proxy.
    if (performance.now() - readAt > freshMs) reading ??= refresh();
    if (isLoopback(hostname)) return [""];
    await reading;
    // Commands can't report that their proxy fails. So their proxy is chosen anew when one of the host's own requests
    // could not connect. Doing that at every request would let a slow proxy script hold up all look-ups of host names.
    if (isLost) void tellCommands(true);
    const scripted = await script?.proxiesFor(address, isLost);
    if (scripted) return scripted;
    const proxy = protocol === "https:" ? settings.https : settings.http;
    return [(!isException(hostname, settings) && proxy) || ""];
  };
}

const isLoopback = (host: string) => /^(127\.0\.0\.1|\[::1\]|(.+\.)?localhost)$/.test(host);

function isException(host: string, { exceptions }: ProxySettings): boolean {
  return ["127.*", ...exceptions].some((pattern) =>
    pattern === "<local>" ? !host.includes(".") : matchesGlob(host, pattern.toLowerCase()),
  );
}
