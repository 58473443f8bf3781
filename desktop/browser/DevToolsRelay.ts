import type { DevToolsConnection, DevToolsMessage } from "./DevToolsConnection.ts";

/**
 * Lets another program control a page or the whole browser as if through a DevTools port. It gets a session of its own
 * and can use the sessions that it opens, but none of the host's.
 */
export class DevToolsRelay {
  readonly #connection: DevToolsConnection;
  readonly #sessionId: string;
  readonly #send: (message: string) => void;
  readonly #sessions: Set<string | undefined>;
  readonly #stopFollowing: () => void;
  /** Resolves when the page or browser can no longer be reached. */
  readonly ended: Promise<void>;

  constructor(connection: DevToolsConnection, sessionId: string, send: (message: string) => void) {
    this.#connection = connection;
    this.#sessionId = sessionId;
    this.#send = send;
    this.#sessions = new Set([sessionId]);
    this.#stopFollowing = connection.follow((event) => this.#pass(event));
    this.ended = connection.endOf(sessionId).then(this.#stopFollowing);
  }

  receive(text: string): void {
    const { id, method = "", params = {}, sessionId }: DevToolsMessage = JSON.parse(text);
    const answer = (result: Pick<DevToolsMessage, "result" | "error">) =>
      this.#send(JSON.stringify({ id, ...result, sessionId }));
    const session = sessionId ?? this.#sessionId;
    if (!this.#sessions.has(session)) {
      answer({ error: { code: -32001, message: "Session with given id not found." } });
      return;
    }
    this.#connection.ask({
      method,
      params,
      sessionId: session,
      resolve: (result) => answer({ result }),
      reject: ({ message, cause }) =>
        answer({ error: (cause as DevToolsMessage["error"]) ?? { code: -32000, message } }),
    });
  }

  close(): void {
    this.#stopFollowing();
    this.#connection.send("Target.detachFromTarget", { sessionId: this.#sessionId }).catch(() => {});
  }

  #pass({ method, params, sessionId }: DevToolsMessage): void {
    if (!this.#sessions.has(sessionId)) return;
    const inner = params?.sessionId as string | undefined;
    if (method === "Target.attachedToTarget") this.#sessions.add(inner);
    if (method === "Target.detachedFromTarget") this.#sessions.delete(inner);
    const own = sessionId === this.#sessionId;
    this.#send(JSON.stringify({ method, params, ...(!own && { sessionId }) }));
  }
}
