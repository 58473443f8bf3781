import { createSocket } from "node:dgram";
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
    // Until this test file ends, the same port for UDP marks this one as taken. Otherwise the server of another test could
    // get it while this one is stopped.
    const mark = createSocket("udp4").unref();
    try {
      await once(mark.bind(port, "127.0.0.1"), "listening");
      await once(server.listen(port, "127.0.0.1"), "listening");
      return port;
    } catch {
      mark.close();
    }
  }
}
