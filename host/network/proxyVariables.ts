import { type ProxySettings, startVariables } from "./proxySettings.ts";

const NEVER = ["localhost", "127.0.0.1", "::1"];

/** Most commands read the proxy from variables, which they have from this program, and none the system's settings. */
export function nameProxyToCommands({ http, https, exceptions }: ProxySettings): void {
  const inner = exceptions.filter((pattern) => pattern !== "<local>").map(asVariable);
  const named = { http_proxy: http, https_proxy: https, no_proxy: [...NEVER, ...inner].join(",") };
  for (const [name, value] of Object.entries(named)) {
    const held = (http || https) && value ? value : startVariables[name];
    if (held) process.env[name] = held;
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
