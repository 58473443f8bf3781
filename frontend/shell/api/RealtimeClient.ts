import { emitEvent } from "../../../shared/api/events.ts";
import { getApiBase } from "./localApi.ts";

type Handler = (payload: never) => void;

/** The page's single event stream from the host. Subscriptions survive every reconnection. */
export class RealtimeClient {
  readonly #subscribers = new Map<string, Set<Handler>>();
  readonly #dispatchers = new Map<string, (event: MessageEvent<string>) => void>();
  #source: EventSource | undefined;
  #token: string | undefined;
  #connected = false;

  connect(token: string): void {
    this.#token = token;
    if (this.#source && this.#source.readyState !== EventSource.CLOSED) return;
    const query = new URLSearchParams({ token, events: "*" });
    const source = new EventSource(`${getApiBase()}/events/stream?${query}`);
    this.#source = source;
    this.#dispatchers.clear();
    source.addEventListener("ready", () => {
      this.#connected = true;
    });
    source.addEventListener("error", () => {
      this.#connected = false;
    });
    for (const event of this.#subscribers.keys()) this.#attach(event);
  }

  isConnected(): boolean {
    return this.#connected;
  }

  disconnect(): void {
    this.#source?.close();
    this.#source = undefined;
    this.#connected = false;
    this.#dispatchers.clear();
  }

  on<Payload>(event: string, handler: (payload: Payload) => void): () => void {
    const handlers = this.#subscribers.get(event) ?? new Set<Handler>();
    this.#subscribers.set(event, handlers);
    // The same function may be registered twice. The wrapper gives each registration an entry of its own in the set.
    const entry: Handler = (payload) => handler(payload);
    handlers.add(entry);
    this.#attach(event);
    return () => {
      handlers.delete(entry);
      if (handlers.size === 0 && this.#subscribers.get(event) === handlers) this.#detach(event);
    };
  }

  /** Sends an event to every page, through the host. It returns at once, and a failure is ignored. */
  emit(event: string, payload: unknown): void {
    if (this.#token === undefined) return;
    fetch(getApiBase() + emitEvent.path, {
      method: emitEvent.method,
      headers: { "Content-Type": "application/json", "x-tavoagent-token": this.#token },
      body: JSON.stringify({ event, payload }),
    }).catch(() => {});
  }

  /** Hands an event to this page's own subscribers, as if the host had sent it. */
  deliver(event: string, payload: unknown): void {
    for (const handler of [...(this.#subscribers.get(event) ?? [])]) handler(payload as never);
  }

  #attach(event: string): void {
    if (!this.#source || this.#dispatchers.has(event)) return;
    const dispatch = ({ data }: MessageEvent<string>) => this.deliver(event, parsed(data));
    this.#dispatchers.set(event, dispatch);
    this.#source.addEventListener(event, dispatch);
  }

  #detach(event: string): void {
    this.#subscribers.delete(event);
    const dispatch = this.#dispatchers.get(event);
    if (dispatch) this.#source?.removeEventListener(event, dispatch);
    this.#dispatchers.delete(event);
  }
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

export const realtimeClient = new RealtimeClient();
