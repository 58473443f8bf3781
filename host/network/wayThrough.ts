import type { Agent } from "node:http";
import { type Dispatcher, usualDispatcher } from "./usualDispatcher.ts";

/**
 * What carries requests to outside hosts: `dispatcher` those of `fetch`, the agents those of Node's older HTTP client.
 */
export interface Way {
  dispatcher: Dispatcher;
  agent: Agent;
  secureAgent: Agent;
}

const ways = new Map<string, Way>();

/** Connections through this proxy; direct ones if `proxy` is empty. */
export function wayThrough(proxy: string): Way {
  const known = ways.get(proxy);
  if (known) return known;
  // Node makes the dispatcher and the agents for a proxy only as the global ones of the whole process. So they are
  // global for a moment, until `restore` brings back the former ones.
  const [HTTP_PROXY, HTTPS_PROXY] = Array(2).fill(proxy || "http://none.invalid");
  // Not an `import`, which would load more than this and so hold up every start.
  const http = process.getBuiltinModule("node:http");
  const restore = http.setGlobalProxyFromEnv({ HTTP_PROXY, HTTPS_PROXY, NO_PROXY: proxy ? "" : "*" });
  const way = {
    dispatcher: usualDispatcher(),
    agent: http.globalAgent,
    secureAgent: process.getBuiltinModule("node:https").globalAgent,
  };
  restore();
  ways.set(proxy, way);
  return way;
}
