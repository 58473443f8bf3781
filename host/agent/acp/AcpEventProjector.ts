import type { AgentContext, SessionUpdate } from "@agentclientprotocol/sdk";
import { messageOf } from "../../api/ApiFailure.ts";
import { log } from "../../log.ts";

/** Sends a session's updates to its client, one after another. */
export class AcpEventProjector {
  readonly #client: AgentContext;
  readonly #sessionId: string;
  #sent = Promise.resolve();

  constructor(client: AgentContext, sessionId: string) {
    this.#client = client;
    this.#sessionId = sessionId;
  }

  emit(update: SessionUpdate): void {
    this.#sent = this.#sent
      .then(() => this.#client.notify("session/update", { sessionId: this.#sessionId, update }))
      .catch((error) => log("acp", "session/update failed:", messageOf(error)));
  }

  /** Resolves when all updates so far are with the client. */
  drain(): Promise<void> {
    return this.#sent;
  }
}
