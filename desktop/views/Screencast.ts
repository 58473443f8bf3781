import type { Protocol } from "devtools-protocol";
import type { Picture } from "../../shared/windowLayers.ts";
import type { ViewPage } from "./ViewPage.ts";

/** Text stays clean at this quality, and the browser still encodes sixty pictures a second. */
const QUALITY = 90;
/** Longer than a caret blinks. */
const STILL_MS = 700;

let nextNumber = 1;

/** The pictures of a page as it changes. The browser sends further ones only as the window draws them. */
export class Screencast {
  readonly #page: ViewPage;
  readonly #show: (picture: Picture) => void;
  readonly #stopListening: () => void;
  /** The browser's receipt for each picture that is on its way. */
  readonly #undrawn = new Map<number, number>();
  #last = "";
  #still: NodeJS.Timeout | undefined;

  constructor(page: ViewPage, show: (picture: Picture) => void) {
    this.#page = page;
    this.#show = show;
    this.#stopListening = page.session.on<Protocol.Page.ScreencastFrameEvent>(
      "Page.screencastFrame",
      (frame) => this.#take(frame),
    );
    page.session.post("Page.startScreencast", { format: "jpeg", quality: QUALITY, sendLastFrame: true });
    this.#awaitStillness();
  }

  #take({ data, sessionId }: Protocol.Page.ScreencastFrameEvent): void {
    if (data === this.#last) {
      this.#page.session.post("Page.screencastFrameAck", { sessionId });
      return;
    }
    this.#last = data;
    const number = nextNumber++;
    this.#undrawn.set(number, sessionId);
    this.#show({ kind: "picture", number, format: "jpeg", data });
    this.#awaitStillness();
  }

  drawn(number: number): void {
    const sessionId = this.#undrawn.get(number);
    if (this.#undrawn.delete(number)) this.#page.session.post("Page.screencastFrameAck", { sessionId });
  }

  /** A page that has come to rest is being read: it gets one picture without loss, which coloured text needs. */
  #awaitStillness(): void {
    clearTimeout(this.#still);
    const still = setTimeout(async () => {
      const data = await this.#page.capture().catch(() => undefined);
      if (data && this.#still === still)
        this.#show({ kind: "picture", number: nextNumber++, format: "png", data });
    }, STILL_MS);
    this.#still = still;
  }

  stop(): void {
    this.#stopListening();
    clearTimeout(this.#still);
    this.#still = undefined;
    this.#page.session.post("Page.stopScreencast");
  }
}
