/** Shows a panel in full screen, and does not end a full screen that something else has begun. */
export class PanelFullscreenController {
  readonly #document: Document;
  readonly #onExit: () => void;
  #active = false;
  #ownsFullscreen = false;
  #entered = false;
  #pending: Promise<void> | undefined;

  /** `onExit` is called when the user leaves full screen by the browser's or the system's own means, such as Escape. */
  constructor(document: Document, onExit: () => void) {
    this.#document = document;
    this.#onExit = onExit;
  }

  enter(): Promise<void> {
    if (!this.#active) {
      this.#active = true;
      this.#document.addEventListener("fullscreenchange", this.#changed);
      if (!this.#pending && !this.#document.fullscreenElement) {
        this.#pending = this.#request().finally(() => {
          this.#pending = undefined;
          // `close` was called while the browser was still switching to full screen, or the browser refused.
          if (!this.#active) this.#leave();
        });
      }
    }
    return this.#pending ?? Promise.resolve();
  }

  close(): void {
    this.#active = false;
    this.#document.removeEventListener("fullscreenchange", this.#changed);
    if (!this.#pending) this.#leave();
  }

  async #request(): Promise<void> {
    this.#ownsFullscreen = true;
    this.#entered = false;
    try {
      await this.#document.documentElement.requestFullscreen({ navigationUI: "hide" });
      this.#entered = true;
    } catch (error) {
      this.close();
      throw error;
    }
  }

  #leave(): void {
    if (this.#ownsFullscreen && this.#isFullscreen) this.#document.exitFullscreen().catch(() => {});
    this.#ownsFullscreen = false;
  }

  get #isFullscreen(): boolean {
    return this.#document.fullscreenElement === this.#document.documentElement;
  }

  readonly #changed = (): void => {
    if (this.#isFullscreen) this.#entered = true;
    else if (this.#ownsFullscreen && this.#entered) {
      this.close();
      this.#onExit();
    }
  };
}
