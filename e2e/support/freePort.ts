import { once } from "node:events";
import { createServer } from "node:net";

/**
 * For a program that must be told its port. It lies below those that systems hand out by themselves: one of them would
 * soon be taken by a server or a connection of another test.
 */
export async function freePort(): Promise<number> {
  for (;;) {
    const port = 22_000 + Math.floor(Math.random() * 10_000);
    const server = createServer().listen(port, "127.0.0.1");
    try {
      await once(server, "listening");
    } catch {
      continue;
    }
    await once(server.close(), "close");
    return port;
  }
}
