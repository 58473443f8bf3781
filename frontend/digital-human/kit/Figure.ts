import drawing from "./figure.svg?raw";

const BLINK_EVERY_MS = 4600;
const BLINK_MS = 140;
const MOUTH_EVERY_MS = 80;

/** The shapes of the mouth, each with the loudness from which on it is shown. */
const mouths = [
  ["wide", 0.35],
  ["round", 0.16],
  ["narrow", 0.04],
] as const;

/** The avatar's drawing. It changes in steps, because constant movement would slow down the rest of the screen. */
export class Figure {
  readonly element = document.createElement("div");
  readonly #blinking = setInterval(() => this.#blink(), BLINK_EVERY_MS);
  #speaking: ReturnType<typeof setInterval> | undefined;

  constructor() {
    this.element.className = "marlun-figure-box";
    this.element.innerHTML = drawing;
  }

  /** Moves the mouth with the loudness of the voice, until `fallSilent` is called. */
  speak(levelOf: () => number): void {
    this.#speaking ??= setInterval(() => {
      const level = levelOf();
      this.#show("mouth", mouths.find(([, from]) => level >= from)?.[0] ?? "smile");
    }, MOUTH_EVERY_MS);
  }

  fallSilent(): void {
    clearInterval(this.#speaking);
    this.#speaking = undefined;
    this.#show("mouth", "smile");
  }

  wave(): void {
    this.#show("arm", "waving");
  }

  dispose(): void {
    clearInterval(this.#blinking);
    clearInterval(this.#speaking);
  }

  #blink(): void {
    if (matchMedia("(prefers-reduced-motion: reduce)").matches) return;
    this.#show("eyes", "closed");
    setTimeout(() => this.#show("eyes", "open"), BLINK_MS);
  }

  #show(part: "mouth" | "eyes" | "arm", state: string): void {
    if (this.element.dataset[part] !== state) this.element.dataset[part] = state;
  }
}
