import { Console } from "node:console";
import { setTimeout as delay } from "node:timers/promises";
import { startAcpHttpServer, startAcpStdioServer } from "../agent/acp/acpTransports.ts";
import { createAcpApp } from "../agent/acp/createAcpApp.ts";
import type { Build } from "../build.ts";
import { keepLog, log } from "../log.ts";
import { UserDataPathPolicy } from "../storage/UserDataPathPolicy.ts";
import { AppLifecycle } from "./AppLifecycle.ts";
import { followTimeZone } from "./followTimeZone.ts";
import { createHostContext } from "./hostContext.ts";
import { createServices } from "./services.ts";
import { surviveFailures } from "./surviveFailures.ts";

/** How long each step of closing may take: the program that started this one is waiting for it to end. */
const CLOSING_MS = 3000;

/**
 * Serves the agent to another program: over HTTP at a port above 0, else over standard input and output. No domain is
 * started or asked for its routes, so nothing runs that belongs to the desktop program, which may be running on the same data.
 */
export async function startHeadless(port: number, build: Build): Promise<void> {
  // Standard output carries the protocol alone, so whatever libraries print goes to standard error.
  globalThis.console = new Console(process.stderr);
  const closers: (() => Promise<unknown>)[] = [];
  const lifecycle = new AppLifecycle([
    async () => {
      for (const close of closers) await Promise.race([close(), delay(CLOSING_MS)]);
    },
  ]);
  const quit = () => void lifecycle.requestAppQuit();
  for (const signal of ["SIGTERM", "SIGINT", "SIGHUP"] as const) process.on(signal, quit);
  surviveFailures();
  followTimeZone();
  const paths = new UserDataPathPolicy();
  paths.makeFolders();
  keepLog(paths.resolve());
  try {
    const { context } = createHostContext({
      build,
      paths,
      apiBase: undefined,
      pagesFolder: build.pages,
      window: undefined,
      hasTray: async () => false,
      quit,
      isQuitting: () => lifecycle.isQuitting,
    });
    const { domains, agent, ...sources } = await createServices(context);
    const app = await createAcpApp({
      ...sources,
      dataDirectory: context.dataDirectory,
      version: build.version,
      runner: await agent.runner(),
      endConversation: agent.endConversation,
    });
    // The key has been read by now. If the variable stayed, every command that the agent runs would inherit it.
    delete process.env.TAVOAGENT_ACP_API_KEY;
    closers.push(
      () => app.registry.endAll(),
      () => Promise.all(domains.map((domain) => domain.stop?.())),
      async () => Promise.all(domains.map((domain) => domain.close?.())),
    );
    if (port > 0) closers.push(await startAcpHttpServer(port, app));
    else startAcpStdioServer(app, quit);
  } catch (error) {
    log("TavoAgent", "Failed to start ACP server:", error);
    await lifecycle.requestAppQuit(1);
  }
}
