import type { Protocol } from "devtools-protocol";
import type { Picture } from "../../shared/windowLayers.ts";
import { sendToPage } from "./sendToPage.ts";
import type { ViewPage } from "./ViewPage.ts";

/** The JPEG quality: text has no visible artefacts, and the browser can still encode sixty pictures a second. */
const QUALITY = 90;
/**
 * How many pictures may be under way to the window. One takes about as long as three frames, so with a limit of three
 * every small delay would drop a frame.
 */
const MAX_UNDRAWN = 5;
/**
 * A page that hasn't changed for this long counts as still. Longer than the pause between two blinks of a caret, each
 * of which would otherwise bring a new PNG.
 */
const STILL_MS = 700;
/** The first characters of every PNG in Base64. */
const PNG_START = "iVBOR";

let nextNumber = 1;

/**
 * Sends the window a picture whenever the page changes. If the window can't keep up, the browser waits before it sends
 * more.
 *
 * When the page is still, the user is probably reading, so one more picture follows as a lossless PNG: small coloured
 * text looks blurred in a JPEG.
 */
export class Screencast {
  readonly #page: ViewPage;
  readonly #show: (picture: Picture) => void;
  readonly #stops: (() => void)[];
  /** Pictures that the window hasn't drawn yet, with the id by which the browser wants each confirmed. */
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
      // After a resize, the last picture of a still page may have the old size, so another one is fetched.
      page.surface.resized.on(() => this.#awaitStillness()),
    ];
    this.#start("jpeg");
  }

  /** The browser sends a picture at each start, even if the page hasn't changed. */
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
