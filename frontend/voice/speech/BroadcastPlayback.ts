import {
  splitSentences,
  toSpeakableText,
  withoutUnfinishedEnd,
  withoutUnfinishedWord,
} from "./spokenText.ts";
import { type SpeakingVoice, TtsSpeaker } from "./TtsSpeaker.ts";

/** From this length on a sentence without an end is begun while the answer still grows. It is a clause or two. */
const MIN_OPEN_SENTENCE = 20;
const MIN_OPEN_SENTENCE_IN_LETTERS = 60;

export interface SpokenAnswer {
  conversationId: string;
  turnId: string;
  messageId: string;
  text: string;
  /** The text is final. */
  closed: boolean;
  /** The conversation is running. */
  running: boolean;
}

/** Speaks the answers of one turn while they are being written. */
export class BroadcastPlayback {
  readonly #speaker: TtsSpeaker;
  #turnKey = "";
  #mutedTurnKey: string | undefined;
  /** By message, the part of its text that the speaker has got. */
  readonly #handedOver = new Map<string, string>();

  constructor(onSpeakingChange: (speaking: boolean) => void, voice?: SpeakingVoice) {
    this.#speaker = new TtsSpeaker(onSpeakingChange, voice);
  }

  /** Call it with every change of the turn's latest answer. */
  update({ conversationId, turnId, messageId, text, closed, running }: SpokenAnswer): void {
    const turnKey = `${conversationId}:${turnId}`;
    if (turnKey !== this.#turnKey) {
      this.#turnKey = turnKey;
      this.#handedOver.clear();
      this.#speaker.stop();
    }
    if (turnKey === this.#mutedTurnKey) return;
    const isFinal = closed || !running;
    const content = toSpeakableText(isFinal ? text : withoutUnfinishedEnd(text));
    let spoken = this.#handedOver.get(messageId) ?? "";
    if (!content.startsWith(spoken)) {
      // Another text has taken its place, such as the part of the answer that is meant to be heard.
      this.#speaker.dropWaiting();
      spoken = "";
    }
    const { sentences, rest } = splitSentences(content.slice(spoken.length));
    const begun = isFinal ? rest : withoutUnfinishedWord(rest);
    const isChinese = /\p{Script=Han}/u.test(begun);
    const least = isChinese ? MIN_OPEN_SENTENCE : MIN_OPEN_SENTENCE_IN_LETTERS;
    const taken = isFinal || begun.trim().length >= least ? begun : "";
    sentences.push(taken);
    this.#handedOver.set(messageId, content.slice(0, content.length - rest.length + taken.length));
    for (const sentence of sentences) this.#speaker.enqueue(sentence);
    if (closed) this.#speaker.flush();
  }

  /** The turn stays silent from now on. */
  stopBroadcast(): void {
    this.#mutedTurnKey = this.#turnKey;
    this.#speaker.stop();
  }

  /** Reads one text aloud, in the place of whatever the turn would say. */
  replay(content: string): void {
    this.stopBroadcast();
    this.#speaker.enqueue(toSpeakableText(content));
    this.#speaker.flush();
  }

  dispose(): void {
    this.#speaker.stop();
  }
}
