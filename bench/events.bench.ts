// Measures how fast events go from the host to a page's event stream, beside writing the same texts to a plain socket.
import { fork } from "node:child_process";
import { once } from "node:events";
import { type AddressInfo, createServer, type Socket } from "node:net";
import { setImmediate as nextTurn } from "node:timers/promises";
import { eventRoutes } from "../host/api/eventRoutes.ts";
import { LocalPort } from "../host/api/LocalPort.ts";
import { eventText, RealtimeEventService } from "../host/api/RealtimeEventService.ts";
import { createTokenCheck } from "../host/api/requestChecks.ts";
import { startHttpServer } from "../host/api/server.ts";
import { API_PREFIX } from "../shared/api/route.ts";
import { compare } from "./support/compare.ts";

const TURNS = 2000;
const EVENTS_A_TURN = 20;
const event = "conversation:title";
const data = { conversationId: "c-1234567890", title: "Quotation for 2,000 garden chairs" };

const reader = fork(new URL("./support/streamReader.ts", import.meta.url));

/** Events per second, measured until the reader has received the last one. */
async function rate(port: number, greeting: string, write: (event: string, data: unknown) => void) {
  reader.send({ port, greeting });
  await once(reader, "message");
  const start = performance.now();
  for (let turn = 0; turn < TURNS; turn++) {
    for (let count = 0; count < EVENTS_A_TURN; count++) write(event, data);
    await nextTurn();
  }
  write("end", null);
  await once(reader, "message");
  return (TURNS * EVENTS_A_TURN * 1000) / (performance.now() - start);
}

const token = "token";
const isToken = createTokenCheck(token);
const events = new RealtimeEventService();
const port = await LocalPort.take(0, "127.0.0.1");
await startHttpServer({ port, isToken, pageOrigins: [], routes: [eventRoutes(events, isToken)] });

let socket: Socket | undefined;
// `noDelay` as in the host: otherwise the system would hold an event back to send it together with the next one.
const plain = createServer({ noDelay: true }, (connection) => {
  socket = connection.on("error", () => {});
  connection.write("ready");
}).listen(0, "127.0.0.1");
await once(plain, "listening");

await compare({
  name: "events a second to a page",
  atLeast: 0.8,
  product: () =>
    rate(
      port.number,
      `GET ${API_PREFIX}/events/stream?token=${token} HTTP/1.1\r\nHost: 127.0.0.1\r\n\r\n`,
      (name, payload) => events.publish(name, payload),
    ),
  baseline: () =>
    rate((plain.address() as AddressInfo).port, "hello", (name, payload) =>
      socket?.write(eventText(name, payload)),
    ),
});
reader.kill();
plain.close();
await port.release();
