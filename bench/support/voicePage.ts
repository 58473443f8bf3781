// Runs the program's speech code with sound that `bench/voice.bench.ts` passes to it, in place of the program's page.
/// <reference path="../../frontend/styles.d.ts" />
/// <reference path="../../frontend/images.d.ts" />
/// <reference path="../../frontend/worklets.d.ts" />
import "../../frontend/styles/main.css";
import * as runtime from "onnxruntime-web/wasm";
import { createElement } from "react";
import { createRoot } from "react-dom/client";
import { useChatStore } from "../../frontend/conversations/chat/chatStore.ts";
import { loadConfiguration } from "../../frontend/shell/boot/configuration.ts";
import { TooltipProvider } from "../../frontend/shell/ui/Tooltip.tsx";
import {
  HandsFreeVoiceSession,
  type VoiceSnapshot,
} from "../../frontend/voice/listening/HandsFreeVoiceSession.ts";
import type { CaptureListener } from "../../frontend/voice/listening/MicrophoneCapture.ts";
import { SileroVoiceActivityDetector } from "../../frontend/voice/listening/SileroVoiceActivityDetector.ts";
import { CompactPanel } from "../../frontend/voice/panel/CompactPanel.ts";
import { ConversationScreen } from "../../frontend/voice/panel/ConversationScreen.tsx";
import { saveSpeechKey } from "../../frontend/voice/speech/speechGateway.ts";
import { streamAsr } from "../../frontend/voice/speech/streamAsr.ts";

const RATE = 48_000;
const BLOCK = 1024;
const BLOCK_MS = (BLOCK / RATE) * 1000;
const FRAMES = 200;
/** A time that the benchmark's process can compare with its own clock. */
const clock = () => performance.timeOrigin + performance.now();
const wait = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds));

await loadConfiguration();
Object.assign(globalThis, { __tavoRootMounted: true });

/**
 * Opens a voice session whose microphone is `play`. That hands over a block of sound, and returns how many milliseconds
 * the page has worked on it.
 */
async function openSession(onUtterance: (wav: Blob) => void) {
  let listener: CaptureListener | undefined;
  let shown: VoiceSnapshot | undefined;
  let recognizingSince = 0;
  let answers = 0;
  const session = new HandsFreeVoiceSession(
    (snapshot) => {
      if (snapshot.recognizing && !shown?.recognizing) recognizingSince = clock();
      shown = snapshot;
    },
    onUtterance,
    {
      async createDetector() {
        const detector = await SileroVoiceActivityDetector.create();
        const predict = detector.predict.bind(detector);
        detector.predict = (frame) => predict(frame).finally(() => answers++);
        return detector;
      },
      createCapture(given) {
        listener = given;
        return { start: async () => ({ label: "", deviceId: "", sampleRate: RATE }), dispose() {} };
      },
    },
  );
  await session.start("");
  let heard = 0;
  return {
    session,
    shown: () => shown,
    recognizingSince: () => recognizingSince,
    async play(block: Float32Array): Promise<number> {
      const start = performance.now();
      listener?.onFrame(block, RATE);
      heard += block.length;
      const expected = Math.floor((heard * 16_000) / RATE / 512);
      // The model answers within the current task, so it is enough to wait for some promises.
      for (let turn = 0; turn < 1000 && answers < expected; turn++) await undefined;
      return performance.now() - start;
    },
  };
}

/** Milliseconds of work that the page has for each frame of sound, at the speed of a real microphone. */
async function frameCost(): Promise<number> {
  const { play, session, shown } = await openSession(() => {});
  let cost = 0;
  for (let block = 0; block < (FRAMES * 512 * 3) / BLOCK; block++) {
    cost += await play(Float32Array.from({ length: BLOCK }, () => Math.random() * 0.02));
    await wait(BLOCK_MS);
  }
  if (shown()?.phase !== "idle") throw new Error(`The session does not listen any more: ${shown()?.error}`);
  session.dispose();
  return cost / FRAMES;
}

async function bareCallCost(): Promise<number> {
  await SileroVoiceActivityDetector.create();
  const model = await (await fetch("/vad/silero_vad_v5.onnx")).arrayBuffer();
  const session = await runtime.InferenceSession.create(model);
  const sr = new runtime.Tensor("int64", BigInt64Array.of(16_000n), []);
  let state: runtime.Tensor = new runtime.Tensor("float32", new Float32Array(256), [2, 1, 128]);
  let cost = 0;
  for (let frame = 0; frame < FRAMES; frame++) {
    const input = new runtime.Tensor("float32", new Float32Array(576).fill(0.01), [1, 576]);
    const start = performance.now();
    const answer = await session.run({ input, state, sr });
    cost += performance.now() - start;
    state = answer.stateN as runtime.Tensor;
    await wait(BLOCK_MS * 1.5);
  }
  await session.release();
  return cost / FRAMES;
}

/**
 * Plays the sound and has it recognised. Returns the moment at which the end of the utterance was detected; the
 * recording is then sent to the speech service.
 */
async function recognize(samples: number[]): Promise<number> {
  const sent = Promise.withResolvers<unknown>();
  const { play, recognizingSince, session } = await openSession((wav) =>
    sent.resolve(streamAsr(wav, () => {}, new AbortController().signal)),
  );
  const sound = Float32Array.from([...new Array(RATE).fill(0), ...samples, ...new Array(RATE * 2).fill(0)]);
  for (let start = 0; start < sound.length; start += BLOCK) {
    await play(sound.slice(start, start + BLOCK));
    if (start % (BLOCK * 20) === 0) await wait(0);
  }
  await sent.promise;
  session.dispose();
  return recognizingSince();
}

const { play } = HTMLMediaElement.prototype;
let soundStarted = () => {};
HTMLMediaElement.prototype.play = async function () {
  await play.call(this);
  soundStarted();
};

function nextSound(): Promise<number> {
  return new Promise((resolve) => {
    soundStarted = () => resolve(performance.now());
  });
}

function beginAnswer(): { conversationId: string; write: (text: string) => void } {
  const { createConversation, beginRun, appendTimelineText } = useChatStore.getState();
  const conversationId = createConversation(null);
  const id = `${conversationId}-answer`;
  const shared = { timestamp: Date.now(), loopId: id };
  beginRun(
    conversationId,
    { id: `${id}-q`, role: "user", content: "Go on", ...shared },
    { id, role: "assistant", content: "", isStreaming: true, ...shared },
  );
  return { conversationId, write: (text) => appendTimelineText(conversationId, id, text) };
}

/** Milliseconds from the moment when a whole sentence is in the store until it can be heard. */
async function speakFromStore(sentence: string): Promise<number> {
  let written = 0;
  const { conversationId, write } = beginAnswer();
  const stop = useChatStore.subscribe(({ conversations }) => {
    const timeline = JSON.stringify(conversations[conversationId]?.messages.at(-1));
    if (!written && timeline.includes(sentence)) written = performance.now();
  });
  const panel = new CompactPanel(() => {});
  panel.store.setState({ conversationId });
  const sounds = nextSound();
  write(`[口播]${sentence}`);
  const time = (await sounds) - written;
  panel.dispose();
  stop();
  return time;
}

async function fetchAndPlay(input: string): Promise<number> {
  const { services } = window.__TAVOAGENT_CONFIG__ ?? {};
  const start = performance.now();
  const sounds = nextSound();
  const answer = await fetch(`${services?.speech}/v1/audio/speech`, {
    method: "POST",
    headers: { "Content-Type": "application/json", Authorization: `Bearer ${key}` },
    body: JSON.stringify({ model: "m", input, voice: "v", response_format: "wav" }),
  });
  const audio = new Audio(URL.createObjectURL(await answer.blob()));
  await audio.play();
  const time = (await sounds) - start;
  audio.pause();
  return time;
}

let key = "";
async function useKey(given: string): Promise<void> {
  key = given;
  await saveSpeechKey(given);
}

/** Starts to stream and draw a long answer at the speed of a fast model. */
function streamAnswer(): void {
  const { conversationId, write } = beginAnswer();
  const panel = new CompactPanel(() => {});
  panel.store.setState({ conversationId });
  const screen = createElement(ConversationScreen, { panel, conversationId });
  const root = createRoot(document.getElementById("root") as HTMLElement);
  root.render(createElement(TooltipProvider, null, screen));
  const text = "| Hoa Binh | 手动工具 | USD 820,000 |\n\n**T/T 30 %**，三天后打电话，附上报价单。\n\n".repeat(
    500,
  );
  let end = 0;
  setInterval(() => {
    write(text.slice(end, end + 40));
    end += 40;
  }, 10);
}

Object.assign(globalThis, {
  frameCost,
  bareCallCost,
  recognize,
  speakFromStore,
  fetchAndPlay,
  useKey,
  streamAnswer,
});
