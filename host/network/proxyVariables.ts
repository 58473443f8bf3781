import type { ProxySettings } from "./proxySettings.ts";

const NEVER = ["localhost", "127.0.0.1", "::1"];

/** The values that the user has set himself. On Windows, this finds variables in capitals as well. */
const { http_proxy, https_proxy, no_proxy } = process.env;
const own = { http_proxy, https_proxy, no_proxy };

/**
 * Names the proxy to the commands that this program starts. Most commands read it from variables, which they inherit,
 * and none from the system's settings.
 */
export function nameProxyToCommands({ http, https, exceptions }: ProxySettings): void {
  const inner = exceptions.filter((pattern) => pattern !== "<local>").map(asVariable);
  const named = { http_proxy: http, https_proxy: https, no_proxy: [...NEVER, ...inner].join(",") };
  for (const [name, value] of Object.entries(http || https ? named : own)) {
    if (value) process.env[name] = value;
    else delete process.env[name];
  }
}

/**
 * Translates an exception into the form for `no_proxy`: "10.*" becomes "10.0.0.0/8", and "*.corp.example" becomes
 * ".corp.example".
 */
function asVariable(pattern: string): string {
  const [, start] = /^([\d.]+?)(\.\*)+$/.exec(pattern) ?? [];
  if (!start) return pattern.replace(/^\*/, "");
  const numbers = start.split(".");
  return `${[...numbers, 0, 0, 0].slice(0, 4).join(".")}/${numbers.length * 8}`;
}
