import { IM_INBOUND_EVENT, type InboundPayload } from "../../shared/im.ts";
import type { RealtimeEventService } from "../api/RealtimeEventService.ts";

const MAX_KEPT = 200;

/** Passes messages from chat platforms on to the page, and keeps those that come while it loads. */
export class InboundMessages {
  readonly #events: RealtimeEventService;
  #isPageListening = false;
  #kept: InboundPayload[] = [];

  constructor(events: RealtimeEventService) {
    this.#events = events;
  }

  deliver(payload: InboundPayload): void {
    // Without an open event stream, nobody would get the message. The page calls `pageListens` again when it has a new
    // stream.
    const isHeard = this.#isPageListening && this.#events.size > 0;
    if (isHeard) this.#events.publish(IM_INBOUND_EVENT, payload);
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
