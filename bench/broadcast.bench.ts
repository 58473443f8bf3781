// Measures how much the digital human slows the chat while an answer streams in, and how soon it stops speaking when
// interrupted.
import { Showroom } from "../e2e/digital-human/Showroom.ts";
import { SAMPLE_RATE, spoken } from "../e2e/support/TestMicrophone.ts";
import { VoiceWindow } from "../e2e/voice/VoiceWindow.ts";
import { useChatStore } from "../frontend/conversations/chat/chatStore.ts";
import { TaskBroadcast } from "../frontend/digital-human/broadcast/TaskBroadcast.ts";
import { encodePcm16Wav } from "../frontend/voice/listening/wav.ts";
import type { ChatMessage } from "../shared/conversation.ts";
import { compare } from "./support/compare.ts";

const DELTAS = 5000;
const LINE = "已经找到十二家德国灯具进口商，其中三家在汉堡，我正在核对他们的网站和联系方式，请稍等一下。";

/**
 * Creates a conversation of this length and a `TaskBroadcast`, which watches it to decide what the avatar says. Returns
 * the measurement.
 */
function watch(length: number): () => Promise<number> {
  const { subscribe } = useChatStore;
  let follow = () => {};
  // Catches the listener of `TaskBroadcast`, so that it can be called alone. The store's own work must not be measured.
  useChatStore.subscribe = (listener) => {
    follow = () => listener(useChatStore.getState(), useChatStore.getState());
    return () => {};
  };
  const id = `${length}`;
  const speaker = { speak() {}, stopSpeaking() {}, onBroadcastFinish: () => () => {} };
  const clock = { now: () => 0, after: () => () => {} };
  new TaskBroadcast({ speaker, clock, conversation: () => useChatStore.getState().conversations[id] });
  useChatStore.subscribe = subscribe;

  const messages = Array.from({ length }, (_, number): ChatMessage => {
    const common = { id: `${number}`, content: `Text ${number}`, timestamp: number };
    return number % 2 === 0
      ? { ...common, role: "user" }
      : { ...common, role: "assistant", toolCalls: [], timeline: [] };
  });
  const conversation = { id, title: id, createdAt: 1, updatedAt: 1, workspacePath: null, messages };
  useChatStore.setState(({ conversations }) => ({
    conversations: { ...conversations, [id]: { ...conversation, status: "running" } },
  }));
  return async () => {
    const { appendTimelineText, flushTokenBuffer } = useChatStore.getState();
    let time = 0;
    for (let delta = 0; delta < DELTAS; delta++) {
      appendTimelineText(id, `${length - 1}`, "word ");
      flushTokenBuffer();
      const start = performance.now();
      follow();
      time += performance.now() - start;
    }
    return (time * 1000) / DELTAS;
  };
}

await compare({
  name: "a streamed delta costs the figure's watcher after 2,000 messages, beside 10 (µs)",
  product: watch(2000),
  baseline: watch(10),
  atMost: 1.3,
  rounds: 9,
});

const app = await VoiceWindow.open();
try {
  const { page } = app;
  await app.storeSpeechKey();
  await page.evaluate(watchSounds);
  const showroom = new Showroom(page);
  await showroom.choose("velmo");
  await showroom.configure("share", "instance");
  await showroom.enter();
  const wav = await encodePcm16Wav(spoken(LINE), SAMPLE_RATE).bytes();
  const sound = Buffer.from(wav).toString("base64");
  await compare({
    name: "silence after a recognised interruption, beside pausing a bare audio element (ms)",
    atMostMore: 50,
    async product() {
      // The avatar answers the first "stop" with a short sentence. The second "stop" cuts that sentence off, and only
      // this is measured.
      const hasSound = page.evaluate(() => (globalThis as unknown as Sounds).nextSound());
      await page.getByLabel("Type a message").fill("stop");
      await page.getByLabel("Type a message").press("Enter");
      await hasSound;
      await page.getByLabel("Type a message").fill("stop");
      return page.evaluate(() => (globalThis as unknown as Sounds).interrupt());
    },
    baseline: () => page.evaluate((wav) => (globalThis as unknown as Sounds).pauseBare(wav), sound),
  });
} finally {
  await app.close();
}

interface Sounds {
  /** Resolves when the next sound begins. */
  nextSound(): Promise<void>;
  /** Sends the text in the chat box, and returns the milliseconds until the sound has stopped. */
  interrupt(): Promise<number>;
  pauseBare(wav: string): Promise<number>;
}

/** Runs in the page. Adds functions there that tell when a sound begins and ends. */
function watchSounds(): void {
  let current: HTMLMediaElement | undefined;
  const { play } = HTMLMediaElement.prototype;
  HTMLMediaElement.prototype.play = function (this: HTMLMediaElement) {
    this.addEventListener("playing", () => {
      current = this;
      heard();
    });
    return play.call(this);
  };
  let heard = () => {};
  const timeToPause = (element: HTMLMediaElement | undefined, act: () => void) =>
    new Promise<number>((resolve, reject) => {
      if (!element || element.paused) return reject(new Error("There is no sound to stop"));
      const start = performance.now();
      element.addEventListener("pause", () => resolve(performance.now() - start), { once: true });
      act();
    });
  const sounds: Sounds = {
    nextSound: () => new Promise((resolve) => (heard = resolve)),
    interrupt: () =>
      timeToPause(current, () => document.querySelector<HTMLFormElement>("form.ContentBox")?.requestSubmit()),
    async pauseBare(wav) {
      const bytes = Uint8Array.from(atob(wav), (character) => character.charCodeAt(0));
      const audio = new Audio(URL.createObjectURL(new Blob([bytes], { type: "audio/wav" })));
      await audio.play();
      return timeToPause(audio, () => audio.pause());
    },
  };
  Object.assign(globalThis, sounds);
}
