import type { Readable, Writable } from "node:stream";

import { callListener } from "../../shared/callListener.ts";

type Params = Record<string, unknown>;
type Listener = (params: never, sessionId: string | undefined) => void;

interface Waiting {
  method: string;
  sessionId: string | undefined;
  resolve(result: unknown): void;
  reject(error: Error): void;
}

/** A message of the DevTools protocol. Events have no id. */
export interface DevToolsMessage {
  id?: number;
  method?: string;
  params?: Params;
  result?: unknown;
  error?: { code?: number; message: string };
  sessionId?: string | undefined;
}

/** Web pages can make some messages arbitrarily long, and one beyond the longest string would crash the host. */
const MAX_MESSAGE_BYTES = 256 * 2 ** 20;

/** The page, or the whole browser, ended before it could answer. */
export class EndedError extends Error {}

/** Replaces a message that was too long and is only kept in part: an answer becomes an error, an event is dropped. */
function tooLarge(pieces: Buffer[]): DevToolsMessage {
  const id = String(Buffer.concat(pieces, 32)).match(/^\{"id":(\d+)/)?.[1];
  return id ? { id: Number(id), error: { message: "the answer is too large" } } : {};
}

/** The browser's DevTools protocol over two pipes. Messages are JSON texts, each ended by a zero byte. */
export class DevToolsConnection {
  readonly #input: Writable;
  readonly #waiting = new Map<number, Waiting>();
  readonly #listeners = new Map<string, Set<Listener>>();
  readonly #followers = new Set<(event: DevToolsMessage) => void>();
  readonly #sessionEnds = new Map<string, PromiseWithResolvers<void>>();
  #nextId = 1;
  #closed = false;
  /** Resolves when the browser can no longer be reached. That is before the `endOf` of any session. */
  readonly closed = this.endOf("");

  constructor(input: Writable, output: Readable, maxMessageBytes = MAX_MESSAGE_BYTES) {
    this.#input = input;
    let pieces: Buffer[] = [];
    let size = 0;
    const collect = (piece: Buffer) => {
      size += piece.length;
      if (size <= maxMessageBytes) pieces.push(piece);
    };
    output.on("data", (chunk: Buffer) => {
      let start = 0;
      for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
        collect(chunk.subarray(start, end));
        const message =
          size <= maxMessageBytes ? JSON.parse(Buffer.concat(pieces).toString("utf8")) : tooLarge(pieces);
        pieces = [];
        size = 0;
        start = end + 1;
        this.#receive(message);
      }
      if (start < chunk.length) collect(chunk.subarray(start));
    });
    output.on("close", () => this.#close());
    output.on("error", () => this.#close());
    input.on("error", () => this.#close());
    this.on<{ sessionId: string }>("Target.detachedFromTarget", ({ sessionId }) =>
      this.endSession(sessionId),
    );
  }

  get isClosed(): boolean {
    return this.#closed;
  }

  send<Result = unknown>(method: string, params: Params = {}, sessionId?: string): Promise<Result> {
    return new Promise((resolve, reject) => {
      this.ask({ method, params, sessionId, resolve: resolve as (result: unknown) => void, reject });
    });
  }

  /**
   * Like `send`, but calls `resolve` or `reject` at once when the answer arrives. With a promise, events that follow
   * the answer would be handled before it.
   */
  ask({ method, params, sessionId, resolve, reject }: Waiting & { params: Params }): void {
    if (this.#closed) {
      reject(new EndedError(`${method}: the browser has ended`));
      return;
    }
    const id = this.#nextId++;
    this.#waiting.set(id, { method, sessionId, resolve, reject });
    this.#input.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
  }

  /** Passes every event of every session to `follower`. Returns the function that stops this. */
  follow(follower: (event: DevToolsMessage) => void): () => void {
    this.#followers.add(follower);
    return () => this.#followers.delete(follower);
  }

  /** Returns the function that removes the listener. */
  on<Event>(method: string, listener: (params: Event, sessionId: string | undefined) => void): () => void {
    const listeners = this.#listeners.get(method) ?? new Set();
    this.#listeners.set(method, listeners);
    listeners.add(listener as Listener);
    return () => listeners.delete(listener as Listener);
  }

  /** Resolves when the session's page, or the whole browser, is gone. */
  endOf(sessionId: string): Promise<void> {
    if (this.#closed) return Promise.resolve();
    const end = this.#sessionEnds.get(sessionId) ?? Promise.withResolvers<void>();
    this.#sessionEnds.set(sessionId, end);
    return end.promise;
  }

  /** Fails all open calls of a session whose page has ended, since the browser never answers them. */
  endSession(sessionId: string): void {
    for (const [id, waiting] of this.#waiting) {
      if (waiting.sessionId !== sessionId) continue;
      this.#waiting.delete(id);
      waiting.reject(new EndedError(`${waiting.method}: the page has ended`));
    }
    this.#sessionEnds.get(sessionId)?.resolve();
    this.#sessionEnds.delete(sessionId);
  }

  #receive(message: DevToolsMessage): void {
    if (message.id === undefined) {
      for (const follower of this.#followers) follower(message);
      for (const listener of [...(this.#listeners.get(message.method ?? "") ?? [])]) {
        callListener(listener, (message.params ?? {}) as never, message.sessionId);
      }
      return;
    }
    const waiting = this.#waiting.get(message.id);
    this.#waiting.delete(message.id);
    if (!waiting) return;
    const { error } = message;
    if (error) waiting.reject(new Error(`${waiting.method}: ${error.message}`, { cause: error }));
    else waiting.resolve(message.result);
  }

  #close(): void {
    if (this.#closed) return;
    this.#closed = true;
    for (const { method, reject } of this.#waiting.values()) {
      reject(new EndedError(`${method}: the browser has ended`));
    }
    this.#waiting.clear();
    for (const end of this.#sessionEnds.values()) end.resolve();
  }
}

/** The DevTools protocol for a single page: sends commands to it and hears only its events. */
export class DevToolsSession {
  readonly #connection: DevToolsConnection;
  readonly #stops = new Set<() => void>();
  readonly id: string;
  /** Resolves when the page or the browser has ended. The session's listeners are then removed. */
  readonly ended: Promise<void>;

  constructor(connection: DevToolsConnection, id: string) {
    this.#connection = connection;
    this.id = id;
    this.ended = connection.endOf(id).then(() => {
      for (const stop of this.#stops) stop();
    });
  }

  send<Result = unknown>(method: string, params: Params = {}): Promise<Result> {
    return this.#connection.send<Result>(method, params, this.id);
  }

  /** Sends a command and ignores failures, which do no harm if, for example, the page is just closing. */
  post(method: string, params: Params = {}): void {
    this.send(method, params).catch(() => {});
  }

  on<Event>(method: string, listener: (params: Event) => void): () => void {
    const stop = this.#connection.on<Event>(method, (params, sessionId) => {
      if (sessionId === this.id) listener(params);
    });
    this.#stops.add(stop);
    return () => {
      stop();
      this.#stops.delete(stop);
    };
  }
}
