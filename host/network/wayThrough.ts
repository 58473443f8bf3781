import type { Agent } from "node:http";
import { type Dispatcher, usualDispatcher } from "./usualDispatcher.ts";

/** What carries a request outside: that of a `fetch`, or one of Node's older client. */
export interface Way {
  dispatcher: Dispatcher;
  agent: Agent;
  secureAgent: Agent;
}

const ways = new Map<string, Way>();

/** Through this proxy, or directly where there is none. */
export function wayThrough(proxy: string): Way {
  const known = ways.get(proxy);
  if (known) return known;
  // Node gives them out in no other way than as everybody's.
  const [HTTP_PROXY, HTTPS_PROXY] = Array(2).fill(proxy || "http://none.invalid");
  // Importing it would hold up every start.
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
