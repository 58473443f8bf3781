import { IM_INBOUND_EVENT, type InboundPayload } from "../../shared/im.ts";

const MAX_KEPT = 200;

/** Hands the page what platforms send, and keeps for it what comes while it loads. */
export class InboundMessages {
  readonly #publish: (event: string, data: unknown) => void;
  #isPageListening = false;
  #kept: InboundPayload[] = [];

  constructor(publish: (event: string, data: unknown) => void) {
    this.#publish = publish;
  }

  deliver(payload: InboundPayload): void {
    if (this.#isPageListening) this.#publish(IM_INBOUND_EVENT, payload);
    else this.#kept = [...this.#kept, payload].slice(-MAX_KEPT);
  }

  pageListens(): void {
    this.#isPageListening = true;
    for (const payload of this.#kept.splice(0)) this.deliver(payload);
  }

  pageChanged(): void {
    this.#isPageListening = false;
  }
}
