/*
 * Puts a TLS server on a free loopback port before the IMAP server at `port`. Replies are piped
 * back unchanged, while a piece of client data that contains SEARCH is passed on once `wait`
 * resolves.
 */
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { connect, createServer } from "node:tls";
import type { TestCertificate } from "./TestCertificate.ts";

/** Stands before an IMAP server, and lets each search wait for this. */
export async function slowSearches(
  port: number,
  { key, cert }: TestCertificate,
  wait: () => Promise<unknown>,
) {
  const server = createServer({ key, cert }, (client) => {
    const imap = connect({ host: "127.0.0.1", port, ca: cert });
    // An "error" event without a listener would be thrown and end the process.
    for (const socket of [client, imap]) socket.on("error", () => {}).on("close", () => imap.destroy());
    imap.pipe(client);
    client.on("data", async (command) => {
      if (String(command).includes("SEARCH")) await wait();
      imap.write(command);
    });
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  return { port: (server.address() as AddressInfo).port, stop: () => void server.close() };
}
