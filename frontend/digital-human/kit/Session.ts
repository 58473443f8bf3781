import type {
  Demonstration,
  DemonstrationOptions,
  InteractiveSession,
  MarlunGlobals,
  MarlunSpeech,
} from "./contract.ts";
import { Ears } from "./Ears.ts";
import { Emitter } from "./Emitter.ts";
import { Voice } from "./Voice.ts";

/**
 * The avatar consists of a scene and a figure above it, each with a session of its own. Pages use only what
 * `InteractiveSession` has. The renderer also reads the state here, and reports what the user does.
 */
export class Session implements InteractiveSession {
  readonly lifecycle = new Emitter();
  readonly voice = new Voice({
    onChange: () => this.#changed.emit("change"),
    onFinish: () => this.lifecycle.emit("onFinishOuted"),
  });
  readonly ears: Ears;
  readonly #speech: MarlunSpeech | undefined = (globalThis as MarlunGlobals).MarlunSpeech;
  readonly #events = new Emitter();
  /** Emits "change" and "end" to the renderer. */
  readonly #changed = new Emitter();
  #isConnected = false;
  #isStarted = false;

  constructor() {
    this.ears = new Ears({
      speech: this.#speech,
      emit: (event, payload) => this.#events.emit(event, payload),
      isEcho: (text, spoken) => this.voice.sounded.isEcho(text, spoken),
      isSpeaking: () => this.voice.line !== undefined,
      onChange: () => this.#changed.emit("change"),
    });
  }

  /** Whether the avatar can speak and hear. */
  get hasSpeech(): boolean {
    return this.#speech !== undefined;
  }

  get isStarted(): boolean {
    return this.#isStarted;
  }

  async initDemonstration({ shareCode }: DemonstrationOptions): Promise<Demonstration> {
    if (!String(shareCode ?? "").trim()) throw new Error("A share code is needed");
    this.#isConnected = true;
    this.#events.emit("connect");
    this.#events.emit("login");
    return { sceneConfig: {}, shareInfo: {} };
  }

  on(event: string, handler: (payload: unknown) => void): void {
    this.#events.on(event, handler);
  }

  onRender(event: "change" | "end", handler: () => void): void {
    this.#changed.on(event, handler);
  }

  sendToVirtual(text: string): void {
    if (this.#isConnected) this.voice.say(text, this.#speech);
  }

  interrupt(): void {
    this.voice.interrupt();
  }

  /** The user has pressed the start button, or has begun to speak or type without it. */
  start(): void {
    if (this.#isStarted || !this.#isConnected) return;
    this.#isStarted = true;
    this.#events.emit("session_camera_move", {});
    this.#changed.emit("change");
  }

  listen(): void {
    this.start();
    this.ears.open();
  }

  /** Passes a typed text on to the page. If the page cannot accept it, `giveBack` puts it back into the text box. */
  write(message: string, giveBack: () => void): void {
    this.start();
    this.#events.emit("session_send_message", { message, giveBack });
  }

  disconnect(): void {
    if (!this.#isConnected) return;
    this.#isConnected = false;
    this.ears.close();
    this.voice.interrupt();
  }

  destroy(): void {
    this.disconnect();
    this.voice.dispose();
    this.#changed.emit("end");
    for (const emitter of [this.#events, this.#changed, this.lifecycle]) emitter.clear();
  }
}
