import type { AddressInfo } from "node:net";
import { type WebSocket, WebSocketServer } from "ws";

const CONTROL = 0;
const DATA = 1;
/** In seconds. Without pings the client would take the connection for broken. */
export const CLIENT_CONFIG = {
  PingInterval: 1,
  ReconnectCount: -1,
  ReconnectInterval: 0.2,
  ReconnectNonce: 0,
};

interface Frame {
  method: number;
  headers: Record<string, string>;
  payload: string;
}

/** The long connection over which an app gets its events. */
export class FeishuSocket {
  readonly #server: WebSocketServer;
  /** Those that listen: their first words are a ping. */
  readonly #listening = new Set<WebSocket>();
  readonly #acknowledged = new Set<string>();
  #count = 0;

  private constructor(server: WebSocketServer) {
    this.#server = server;
    server.on("connection", (socket) => {
      socket.on("close", () => this.#listening.delete(socket));
      socket.on("message", (data: Buffer) => {
        const { method, headers, payload } = decode(data);
        if (method === CONTROL) {
          this.#listening.add(socket);
          send(socket, { method, headers: { type: "pong" }, payload: JSON.stringify(CLIENT_CONFIG) });
        } else if (JSON.parse(payload).code === 200) {
          this.#acknowledged.add(headers.message_id ?? "");
        }
      });
    });
  }

  static async start(): Promise<FeishuSocket> {
    const server = new WebSocketServer({ host: "127.0.0.1", port: 0 });
    await new Promise((resolve) => server.once("listening", resolve));
    return new FeishuSocket(server);
  }

  get url(): string {
    return `ws://127.0.0.1:${(this.#server.address() as AddressInfo).port}/?device_id=1&service_id=1`;
  }

  get isConnected(): boolean {
    return this.#listening.size > 0;
  }

  /** Delivers an event to one of the programs that are connected, as the platform does, and gives its id. */
  deliver(event: object): string {
    const id = `event-${++this.#count}`;
    const headers = { type: "event", message_id: id, sum: "1", seq: "0" };
    const socket = [...this.#listening].at(-1);
    if (socket) send(socket, { method: DATA, headers, payload: JSON.stringify(event) });
    return id;
  }

  /** The app has said that it took the event; otherwise the platform sends it again. */
  isAcknowledged(id: string): boolean {
    return this.#acknowledged.has(id);
  }

  breakOff(): void {
    for (const socket of this.#server.clients) socket.terminate();
    this.#listening.clear();
  }

  async stop(): Promise<void> {
    this.breakOff();
    await new Promise((resolve) => this.#server.close(resolve));
  }
}

// Its frames are protocol buffers: a number for each field and its kind, then the value.

function send(socket: WebSocket, { method, headers, payload }: Frame): void {
  const pairs = Object.entries(headers).map(([key, value]) =>
    bytesField(5, Buffer.concat([bytesField(1, Buffer.from(key)), bytesField(2, Buffer.from(value))])),
  );
  const numbers = [1, 1, 1, method].flatMap((value, place) => [((place + 1) << 3) | 0, value]);
  socket.send(Buffer.concat([Buffer.from(numbers), ...pairs, bytesField(8, Buffer.from(payload))]));
}

function bytesField(number: number, value: Buffer): Buffer {
  return Buffer.concat([Buffer.from([(number << 3) | 2]), varint(value.length), value]);
}

function varint(value: number): Buffer {
  return value < 128
    ? Buffer.from([value])
    : Buffer.concat([Buffer.from([(value % 128) | 128]), varint(Math.floor(value / 128))]);
}

function decode(data: Buffer): Frame {
  const fields = fieldsOf(data);
  const headers = fields
    .filter(({ number }) => number === 5)
    .map(({ bytes }) => fieldsOf(bytes).map((field) => field.bytes.toString()));
  return {
    method: fields.find(({ number }) => number === 4)?.value ?? CONTROL,
    headers: Object.fromEntries(headers),
    payload: fields.find(({ number }) => number === 8)?.bytes.toString() ?? "",
  };
}

function fieldsOf(data: Buffer): { number: number; value: number; bytes: Buffer }[] {
  const fields = [];
  let place = 0;
  const readVarint = () => {
    let value = 0;
    for (let scale = 1; ; scale *= 128) {
      const byte = data[place++] ?? 0;
      value += (byte % 128) * scale;
      if (byte < 128) return value;
    }
  };
  while (place < data.length) {
    const tag = readVarint();
    const value = readVarint();
    const bytes = tag % 8 === 2 ? data.subarray(place, place + value) : Buffer.alloc(0);
    place += bytes.length;
    fields.push({ number: Math.floor(tag / 8), value, bytes });
  }
  return fields;
}
