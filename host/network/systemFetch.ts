import { setGlobalProxyFromEnv } from "node:http";
import { matchesGlob } from "node:path/posix";
import { type ProxySettings, readProxySettings } from "./proxySettings.ts";
import { trustSystemCertificates } from "./systemCertificates.ts";

/** People switch their proxy on and off while they work. */
const FRESH_MS = 5000;
const LOOPBACK = ["127.0.0.1", "localhost", ".localhost", "::1"];

/**
 * `fetch` on the way that the user's browser takes: through the system's proxy, trusting the system's certificates.
 * Requests to this computer never take the proxy.
 */
export function systemFetch(read = readProxySettings, freshMs = FRESH_MS): typeof fetch {
  let direct = new Set(LOOPBACK);
  let settings: ProxySettings = { exceptions: [] };
  let settingsText = "";
  let reading: Promise<void> | undefined;
  let readAt = Number.NEGATIVE_INFINITY;
  let restore = () => {};

  const apply = () => {
    restore();
    const { http, https } = settings;
    restore =
      http || https
        ? setGlobalProxyFromEnv({ HTTP_PROXY: http, HTTPS_PROXY: https, NO_PROXY: [...direct].join(",") })
        : () => {};
  };
  const refresh = async () => {
    const found = await read().catch(() => settings);
    readAt = performance.now();
    reading = undefined;
    const text = JSON.stringify(found);
    if (text === settingsText) return;
    settingsText = text;
    settings = found;
    direct = new Set(LOOPBACK);
    apply();
  };

  return async (input, init) => {
    const { hostname, protocol } = new URL(input instanceof Request ? input.url : input);
    if (protocol === "https:") trustSystemCertificates();
    if (!isLoopback(hostname)) {
      if (performance.now() - readAt > freshMs) reading ??= refresh();
      await reading;
      // Node knows no such patterns, only hosts.
      if (!direct.has(hostname) && isException(hostname, settings)) {
        direct.add(hostname);
        apply();
      }
    }
    return fetch(input, init);
  };
}

const isLoopback = (host: string) => /^(127\.0\.0\.1|\[::1\]|(.+\.)?localhost)$/.test(host);

function isException(host: string, { exceptions }: ProxySettings): boolean {
  return ["127.*", ...exceptions].some((pattern) =>
    pattern === "<local>" ? !host.includes(".") : matchesGlob(host, pattern.toLowerCase()),
  );
}
