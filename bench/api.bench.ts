// Measures requests to the running host, beside requests to a bare server with the same answer.
import { fork } from "node:child_process";
import { once } from "node:events";
import { Agent, get } from "node:http";
import { TestHost } from "../e2e/support/TestHost.ts";
import { compare } from "./support/compare.ts";

const REQUESTS = 4000;

/** Milliseconds for many requests, one after another over one connection, as a page sends them. */
async function timeFor(url: string, headers: Record<string, string>): Promise<number> {
  const agent = new Agent({ keepAlive: true, maxSockets: 1 });
  const start = performance.now();
  for (let count = 0; count < REQUESTS; count++) {
    await new Promise<void>((resolve, reject) => {
      get(url, { agent, headers }, (response) => {
        response.resume().on("end", resolve);
      }).on("error", reject);
    });
  }
  agent.destroy();
  return performance.now() - start;
}

const host = await TestHost.start();
const route = "/health";
const answer = await host.fetch(route);
const plain = fork(new URL("./support/plainServer.ts", import.meta.url), [await answer.text()]);
try {
  const [plainAddress] = (await once(plain, "message")) as [string];
  const headers = { "x-tavoagent-token": host.apiToken };
  await compare({
    name: "an API request",
    atMost: 1.3,
    product: () => timeFor(host.apiBase + route, headers),
    baseline: () => timeFor(plainAddress, headers),
  });
} finally {
  plain.kill();
  await host.dispose();
}
