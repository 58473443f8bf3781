import { once } from "node:events";
import { createServer, type Server } from "node:net";

/** For a program that must be told its port. */
export async function freePort(): Promise<number> {
  const server = createServer();
  const port = await listenOnFreePort(server);
  await once(server.close(), "close");
  return port;
}

/**
 * For a server that comes back at the same address. The port lies below those that systems hand out by themselves: one
 * of them would soon be taken by a server or a connection of another test.
 */
export async function listenOnFreePort(server: Server): Promise<number> {
  for (;;) {
    const port = 22_000 + Math.floor(Math.random() * 10_000);
    try {
      await once(server.listen(port, "127.0.0.1"), "listening");
      return port;
    } catch {}
  }
}
