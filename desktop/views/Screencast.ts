import type { Protocol } from "devtools-protocol";
import type { Picture } from "../../shared/windowLayers.ts";
import { sendToPage } from "./sendToPage.ts";
import type { ViewPage } from "./ViewPage.ts";

/** Text stays clean at this quality, and the browser still encodes sixty pictures a second. */
const QUALITY = 90;
/** A picture is some three frames on its way; with no more than that allowed, every delay would cost one. */
const MAX_UNDRAWN = 5;
/** Longer than a caret blinks. */
const STILL_MS = 700;
/** How every PNG begins in Base64. */
const PNG_START = "iVBOR";

let nextNumber = 1;

/**
 * The pictures of a page as it changes; the browser sends further ones only as the window draws them. A page that
 * has come to rest is being read: it gets one more picture without loss, which small coloured text needs.
 */
export class Screencast {
  readonly #page: ViewPage;
  readonly #show: (picture: Picture) => void;
  readonly #stops: (() => void)[];
  /** The browser's receipt for each picture that is on its way. */
  readonly #undrawn = new Map<number, number>();
  #run: { format: Picture["format"] } | undefined;
  #lastJpeg = "";
  #still: NodeJS.Timeout | undefined;

  constructor(page: ViewPage, show: (picture: Picture) => void) {
    this.#page = page;
    this.#show = show;
    this.#stops = [
      page.session.on<Protocol.Page.ScreencastFrameEvent>("Page.screencastFrame", (frame) =>
        this.#take(frame),
      ),
      // The last picture of a still page can be of its old size.
      page.surface.resized.on(() => this.#awaitStillness()),
    ];
    this.#start("jpeg");
  }

  /** Each start brings a picture, changed or not. */
  #start(format: Picture["format"]): void {
    const { session } = this.#page;
    const run = { format };
    if (this.#run) session.post("Page.stopScreencast");
    this.#run = run;
    const options = { format, quality: QUALITY, maxFramesInFlight: MAX_UNDRAWN, sendLastFrame: true };
    void sendToPage(session, "Page.startScreencast", options, () => this.#run === run);
  }

  #take({ data, sessionId }: Protocol.Page.ScreencastFrameEvent): void {
    const format = data.startsWith(PNG_START) ? "png" : "jpeg";
    if (data === this.#lastJpeg) {
      this.#page.session.post("Page.screencastFrameAck", { sessionId });
      return;
    }
    const number = nextNumber++;
    this.#undrawn.set(number, sessionId);
    this.#show({ kind: "picture", number, format, data });
    if (format === "jpeg") {
      this.#lastJpeg = data;
      this.#awaitStillness();
    } else if (this.#run?.format === "png") this.#start("jpeg");
  }

  drawn(number: number): void {
    const sessionId = this.#undrawn.get(number);
    if (this.#undrawn.delete(number)) this.#page.session.post("Page.screencastFrameAck", { sessionId });
  }

  #awaitStillness(): void {
    clearTimeout(this.#still);
    this.#still = setTimeout(() => this.#start("png"), STILL_MS);
  }

  stop(): void {
    for (const stop of this.#stops) stop();
    clearTimeout(this.#still);
    this.#run = undefined;
    this.#page.session.post("Page.stopScreencast");
  }
}
