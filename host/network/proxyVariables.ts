import type { ProxySettings } from "./proxySettings.ts";

const NEVER = ["localhost", "127.0.0.1", "::1"];

/** The user's own. Windows finds them in capitals, too. */
const { http_proxy, https_proxy, no_proxy } = process.env;
const own = { http_proxy, https_proxy, no_proxy };

/** Most commands read the proxy from variables, which they have from this program, and none the system's settings. */
export function nameProxyToCommands({ http, https, exceptions }: ProxySettings): void {
  const inner = exceptions.filter((pattern) => pattern !== "<local>").map(asVariable);
  const named = { http_proxy: http, https_proxy: https, no_proxy: [...NEVER, ...inner].join(",") };
  for (const [name, value] of Object.entries(http || https ? named : own)) {
    if (value) process.env[name] = value;
    else delete process.env[name];
  }
}

/** "10.*" is "10.0.0.0/8" there, and "*.corp.example" is ".corp.example". */
function asVariable(pattern: string): string {
  const [, start] = /^([\d.]+?)(\.\*)+$/.exec(pattern) ?? [];
  if (!start) return pattern.replace(/^\*/, "");
  const numbers = start.split(".");
  return `${[...numbers, 0, 0, 0].slice(0, 4).join(".")}/${numbers.length * 8}`;
}
