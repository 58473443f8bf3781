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

/** A message of the protocol. One without an id is an event. */
export interface DevToolsMessage {
  id?: number;
  method?: string;
  params?: Params;
  result?: unknown;
  error?: { code?: number; message: string };
  sessionId?: string | undefined;
}

/** A web page decides how long some messages are, and one that no text can hold would end the program. */
const MAX_MESSAGE_BYTES = 256 * 2 ** 20;

/** Whoever was asked is gone: the page, or the whole browser. */
export class EndedError extends Error {}

/** In the place of a message of which only the start was kept: an answer fails, an event is lost. */
function tooLarge(pieces: Buffer[]): DevToolsMessage {
  const id = String(Buffer.concat(pieces, 32)).match(/^\{"id":(\d+)/)?.[1];
  return id ? { id: Number(id), error: { message: "the answer is too large" } } : {};
}

/** The browser's DevTools protocol over its two pipes: JSON texts, each ended by a zero byte. */
export class DevToolsConnection {
  readonly #input: Writable;
  readonly #waiting = new Map<number, Waiting>();
  readonly #listeners = new Map<string, Set<Listener>>();
  readonly #followers = new Set<(event: DevToolsMessage) => void>();
  readonly #sessionEnds = new Map<string, PromiseWithResolvers<void>>();
  #nextId = 1;
  #closed = false;
  /** Resolves when the browser can no longer be reached, before any session learns of it. */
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

  /** Answered in the order in which the browser speaks; a promise would let the events that follow overtake it. */
  ask({ method, params, sessionId, resolve, reject }: Waiting & { params: Params }): void {
    if (this.#closed) {
      reject(new EndedError(`${method}: the browser has ended`));
      return;
    }
    const id = this.#nextId++;
    this.#waiting.set(id, { method, sessionId, resolve, reject });
    this.#input.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
  }

  /** Hears every event. Returns the function that ends it. */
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

  /** The browser never answers what a page was asked before it went away. */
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

/** The protocol as one page sees it. */
export class DevToolsSession {
  readonly #connection: DevToolsConnection;
  readonly #stops = new Set<() => void>();
  readonly id: string;
  /** Resolves when its page or the browser is gone. Its listeners are removed then. */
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

  /** For what may fail without harm, such as a message to a page that is just going away. */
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
