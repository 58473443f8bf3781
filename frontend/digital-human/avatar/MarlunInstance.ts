import { textOf } from "../../../shared/looseValues.ts";
import { Signal } from "../../../shared/Signal.ts";
import { getTexts } from "../../shell/i18n/language.ts";
import { digitalHumanTexts } from "../../shell/i18n/texts/digitalHuman.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import type { InteractiveSession } from "../kit/contract.ts";
import type { DigitalHumanConfig, DigitalHumanProduct } from "../products/DigitalHumanProduct.ts";
import { acquireMarlunSdk, type KitLease } from "./kitLease.ts";

const log = createLogger("Marlun");

const FALLBACK_MS_PER_CHARACTER = 260;
const SHORTEST_FALLBACK_MS = 4000;
const LONGEST_FALLBACK_MS = 22_000;

export interface UserMessage {
  /**
   * What the user has said or typed, without the punctuation at its end. Only a question mark stays, since it tells a
   * question from an order.
   */
  text: string;
  /** Only for typed texts: puts the text back into the box where it was typed. */
  giveBack?: () => void;
}

export interface VoiceInput {
  /** 0 when somebody begins to speak, -1 when the utterance has ended. */
  status: number;
  message: string;
}

export interface RealtimeText {
  /** All that has been recognised of the utterance so far. */
  text: string;
  isFinal: boolean;
}

/**
 * One avatar: connected by `mount`, gone for good after `destroy`. Every `on…` method adds a listener and returns the
 * function that removes it. An error in one listener does not affect the others.
 */
export class MarlunInstance {
  readonly productId: DigitalHumanProduct["id"];
  readonly #config: DigitalHumanConfig;
  readonly #events = {
    userMessage: new Signal<UserMessage>(),
    voiceInput: new Signal<VoiceInput>(),
    realtimeAsr: new Signal<RealtimeText>(),
    broadcastFinish: new Signal(),
    sessionStarted: new Signal(),
    speakStart: new Signal(),
    speakEnd: new Signal(),
    gesture: new Signal<unknown>(),
    speakerPhoto: new Signal<string>(),
  };
  #lease: KitLease | undefined;
  #top: InteractiveSession | undefined;
  #bottom: InteractiveSession | undefined;
  #mounting: Promise<void> | undefined;
  #isReady = false;
  #isDestroyed = false;
  #isSpeaking = false;
  #fallback: ReturnType<typeof setTimeout> | undefined;

  constructor(productId: DigitalHumanProduct["id"], config: DigitalHumanConfig) {
    this.productId = productId;
    this.#config = { ...config };
  }

  /** What the user has said or typed. */
  onUserMessage = guarded(this.#events.userMessage);
  onVoiceInput = guarded(this.#events.voiceInput);
  onRealtimeAsr = guarded(this.#events.realtimeAsr);
  /** Everything that was given to `speak` has been spoken. Never comes after `stopSpeaking`. */
  onBroadcastFinish = guarded(this.#events.broadcastFinish);
  /** The user has pressed the avatar's start button, or has begun without it. */
  onSessionStarted = guarded(this.#events.sessionStarted);
  onSpeakStart = guarded(this.#events.speakStart);
  onSpeakEnd = guarded(this.#events.speakEnd);
  onGesture = guarded(this.#events.gesture);
  /** A picture of the person who is speaking, as a data URL or an address. */
  onSpeakerPhoto = guarded(this.#events.speakerPhoto);

  isReady(): boolean {
    return this.#isReady;
  }

  isDestroyed(): boolean {
    return this.#isDestroyed;
  }

  isSpeaking(): boolean {
    return this.#isSpeaking;
  }

  /** Connects the avatar and draws it. After a failure it can be called again. */
  mount(top: HTMLElement, bottom: HTMLElement): Promise<void> {
    if (this.#isDestroyed)
      return Promise.reject(new Error(`[Marlun:${this.productId}] 实例已销毁，无法挂载`));
    if (this.#isReady) return Promise.resolve();
    this.#mounting ??= this.#mount(top, bottom)
      .catch((error) => {
        this.#tearDown();
        throw error;
      })
      .finally(() => {
        this.#mounting = undefined;
      });
    return this.#mounting;
  }

  /** Has the avatar say a text, after everything that was given to it before. */
  speak(text: string): void {
    const line = text.trim();
    if (!this.#top || !this.#isReady) {
      log.warn(`[Marlun:${this.productId}] session 未就绪，跳过播报`);
      return;
    }
    if (!line) return;
    try {
      this.#top.sendToVirtual(line);
    } catch (error) {
      log.warn(`[Marlun:${this.productId}] 播报失败:`, error);
      return;
    }
    if (!this.#isSpeaking) {
      this.#isSpeaking = true;
      this.#events.speakStart.emit();
    }
    clearTimeout(this.#fallback);
    const expected = line.length * FALLBACK_MS_PER_CHARACTER;
    this.#fallback = setTimeout(
      () => this.#finishSpeaking(),
      Math.min(Math.max(expected, SHORTEST_FALLBACK_MS), LONGEST_FALLBACK_MS),
    );
  }

  /** Silences the avatar at once. */
  stopSpeaking(): void {
    if (!this.#top) return;
    this.#endSpeaking();
    attempt(() => this.#top?.interrupt?.());
  }

  /** Opens the microphone, if the avatar has one. */
  listen(): void {
    attempt(() => this.#top?.listen?.());
  }

  destroy(): void {
    this.#isDestroyed = true;
    this.#tearDown();
  }

  async #mount(top: HTMLElement, bottom: HTMLElement): Promise<void> {
    const { shareCode, displayInstanceId } = this.#config;
    if (!shareCode.trim() || !displayInstanceId.trim()) {
      throw new Error(getTexts(digitalHumanTexts).notConfigured);
    }
    const lease = await acquireMarlunSdk();
    if (this.#isDestroyed) return lease.release();
    this.#lease = lease;
    const { InteractiveSession } = lease.core;
    const connection = {
      shareCode,
      displayInstanceId,
      interceptUserMessage: true,
      useTtsOnly: false,
    } as const;

    this.#bottom = new InteractiveSession();
    const scene = await this.#bottom.initDemonstration({ ...connection, layerType: "bottom" });
    if (this.#isDestroyed) return;
    lease.render.initBottom(bottom, { ...scene, interactiveSession: this.#bottom });

    this.#top = new InteractiveSession();
    const figure = await this.#top.initDemonstration({ ...connection, enableMultimodalGesture: true });
    if (this.#isDestroyed) return;
    this.#subscribe(this.#top);
    lease.render.initTop(top, { ...figure, interactiveSession: this.#top });
    this.#isReady = true;
  }

  #subscribe(session: InteractiveSession): void {
    const { userMessage, voiceInput, realtimeAsr, sessionStarted, gesture, speakerPhoto } = this.#events;
    const on = (names: string[], handler: (payload: Record<string, unknown>, raw: unknown) => void) => {
      for (const name of names) session.on(name, (payload) => handler(Object(payload), payload));
    };
    on(["error"], ({ message }) => log.error("The figure reports an error", message));
    on(["close"], () => log.warn("The figure's connection has dropped"));
    on(["session_camera_move", "avatar_player_resume"], () => sessionStarted.emit());
    on(["session_send_message"], ({ message, giveBack }) => {
      const text = withoutClosingMarks(textOf(message));
      if (text)
        userMessage.emit({ text, ...(giveBack instanceof Function && { giveBack: () => giveBack() }) });
    });
    on(["session_voice_input"], ({ status, message }) =>
      voiceInput.emit({ status: Number(status), message: textOf(message) }),
    );
    on(["session_realtime_asr_text"], ({ text, isFinal }) =>
      realtimeAsr.emit({ text: textOf(text), isFinal: isFinal === true }),
    );
    on(["session_gesture_interaction", "session_multimodal_gesture"], (_, raw) => gesture.emit(raw));
    on(["session_notify_user_photo_for_invite"], ({ data }) => {
      const { photoUrl, avatarImage, image } = Object(data);
      const photo = textOf(photoUrl || avatarImage || image);
      if (photo) speakerPhoto.emit(photo);
    });
    session.lifecycle?.on("onFinishOuted", () => this.#finishSpeaking());
  }

  /** Called when the avatar kit reports that everything has been spoken, or by a timer if this report does not come. */
  #finishSpeaking(): void {
    this.#endSpeaking();
    this.#events.broadcastFinish.emit();
  }

  #endSpeaking(): void {
    clearTimeout(this.#fallback);
    if (!this.#isSpeaking) return;
    this.#isSpeaking = false;
    this.#events.speakEnd.emit();
  }

  #tearDown(): void {
    this.#isReady = false;
    this.#isSpeaking = false;
    clearTimeout(this.#fallback);
    attempt(() => this.#top?.interrupt?.());
    for (const session of [this.#top, this.#bottom]) {
      attempt(() => session?.disconnect?.());
      attempt(() => session?.destroy?.());
    }
    this.#top = undefined;
    this.#bottom = undefined;
    this.#lease?.release();
    this.#lease = undefined;
  }
}

function guarded<Value>(signal: Signal<Value>): (listener: (value: Value) => void) => () => void {
  return (listener) =>
    signal.on((value) => {
      try {
        listener(value);
      } catch (error) {
        log.error("[Marlun] 回调异常:", error);
      }
    });
}

function attempt(action: () => void): void {
  try {
    action();
  } catch (error) {
    log.warn("The figure's kit has failed", error);
  }
}

/**
 * Removes punctuation at the end of an utterance. A question mark stays: without it, "Send it to all three?" would
 * become an order. If there is nothing but punctuation, nothing is left.
 */
export function withoutClosingMarks(text: string): string {
  return text
    .trim()
    .replace(/^[。！？，、.!?,;；]+$|[。！，、.!,;；]+$/, "")
    .trim();
}
