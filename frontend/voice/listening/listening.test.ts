import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { HandsFreeVoiceSession, type OnUtterance, type VoiceSnapshot } from "./HandsFreeVoiceSession.ts";
import type { CaptureListener } from "./MicrophoneCapture.ts";
import { microphoneError } from "./microphoneError.ts";
import { UtteranceSegmenter } from "./UtteranceSegmenter.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** Frames of one probability each; the n-th frame holds n. */
function segment(...runs: [frames: number, probability: number][]): string[] {
  const events: string[] = [];
  const segmenter = new UtteranceSegmenter({
    onStart: () => events.push(`start ${count}`),
    onDiscard: () => events.push("discard"),
    onEnd: (audio) => events.push(`${audio[0]}-${audio.at(-1)}`),
  });
  let count = 0;
  for (const [frames, probability] of runs) {
    for (let frame = 0; frame < frames; frame++)
      segmenter.accept(new Float32Array(512).fill(++count), probability);
  }
  return events;
}

test.each<[string, Parameters<typeof segment>, string[]]>([
  [
    "opens with the third likely frame in a row",
    [
      [2, 0.9],
      [1, 0.4],
      [3, 0.6],
    ],
    ["start 6"],
  ],
  [
    "is a noise with 7 voiced frames",
    [
      [7, 0.9],
      [38, 0],
    ],
    ["start 3", "discard"],
  ],
  [
    "is an utterance with 8",
    [
      [8, 0.9],
      [38, 0],
    ],
    ["start 3", "1-13"],
  ],
  [
    "begins a third of a second early",
    [
      [20, 0],
      [8, 0.9],
      [38, 0],
    ],
    ["start 23", "14-33"],
  ],
  [
    "goes on over a pause of a second",
    [
      [8, 0.9],
      [37, 0],
      [1, 0.4],
      [38, 0],
    ],
    ["start 3", "1-51"],
  ],
  ["is cut after 30 s", [[1880, 0.9]], ["start 3", "1-938", "start 941", "939-1876", "start 1879"]],
])("what is said %s", (_, runs, events) => {
  expect(segment(...runs)).toEqual(events);
});

/** A session whose microphone and model the test plays. The model hears speech where the sound is loud. */
async function scene() {
  let listener: CaptureListener | undefined;
  const detector = {
    predict: vi.fn(async (frame: Float32Array): Promise<number> => (frame[0] && frame[0] > 0.1 ? 1 : 0)),
    reset: vi.fn(),
    dispose: vi.fn(async () => {}),
  };
  const microphone = Promise.withResolvers<{ label: string; deviceId: string; sampleRate: number }>();
  const capture = { start: () => microphone.promise, dispose: vi.fn() };
  let shown: VoiceSnapshot | undefined;
  const heard = vi.fn<OnUtterance>();
  const session = new HandsFreeVoiceSession((snapshot) => (shown = snapshot), heard, {
    createDetector: async () => detector,
    createCapture(given) {
      listener = given;
      return capture;
    },
  });
  const started = session.start("");
  return {
    session,
    detector,
    capture,
    heard,
    shown: () => shown,
    async open() {
      microphone.resolve({ label: "Desk", deviceId: "d", sampleRate: 48_000 });
      await started;
    },
    /** At 48 kHz, in blocks that do not divide into frames. */
    async play(seconds: number, loudness: number) {
      for (let block = 0; block < (seconds * 48_000) / 1024; block++) {
        listener?.onFrame(new Float32Array(1024).fill(loudness), 48_000);
        await vi.advanceTimersByTimeAsync(21);
      }
    },
  };
}

test("an utterance is handed over whole, and nothing more until it has been recognised", async () => {
  const { open, play, heard, session, shown } = await scene();
  await open();
  await play(1, 0);
  await play(1, 0.5);
  expect(shown()?.phase).toBe("capturing");
  await play(1.5, 0);
  expect(heard).toHaveBeenCalledOnce();
  const [wav, peak, spoken] = heard.mock.calls[0] as Parameters<OnUtterance>;
  expect(peak).toBeCloseTo(0.5);
  expect((performance.now() - spoken.from) / 1000).toBeCloseTo(2.5, 1);
  expect((performance.now() - spoken.to) / 1000).toBeCloseTo(1.5, 1);
  // With what was heard shortly before and after.
  expect((wav.size - 44) / 32_000).toBeGreaterThan(1.3);
  expect((wav.size - 44) / 32_000).toBeLessThan(1.6);
  await play(3, 0.5);
  await play(2, 0);
  expect(heard).toHaveBeenCalledOnce();
  session.finishRecognizing();
  await play(1, 0.5);
  await play(1.5, 0);
  expect(heard).toHaveBeenCalledTimes(2);
});

test("a pause drops what is being said", async () => {
  const { open, play, heard, session, shown } = await scene();
  await open();
  await play(1, 0.5);
  session.setPaused(true);
  expect(shown()?.phase).toBe("idle");
  session.setPaused(false);
  await play(2, 0);
  expect(heard).not.toHaveBeenCalled();
});

test("a microphone that opens too late is let go, and so is the model", async () => {
  const { open, capture, detector, shown } = await scene();
  await vi.advanceTimersByTimeAsync(20_000);
  expect(shown()).toMatchObject({ phase: "error", error: expect.stringMatching(/超时|timed out/) });
  expect(capture.dispose).toHaveBeenCalled();
  await open();
  await expect.poll(() => detector.dispose).toHaveBeenCalledOnce();
  expect(shown()?.phase).toBe("error");
});

test("a model that no longer answers, or is too slow, ends the session", async () => {
  for (const [seconds, text] of [
    [7, /未返回结果|no result/],
    [2.2, /跟不上|cannot keep up/],
  ] as const) {
    const { open, play, detector, shown, session } = await scene();
    await open();
    detector.predict.mockImplementation(() => new Promise(() => {}));
    // Time without sound goes by for the first, a flood of sound without time for the second.
    if (seconds > 5) {
      await play(0.1, 0);
      await vi.advanceTimersByTimeAsync(seconds * 1000);
    } else await play(seconds, 0);
    expect(shown()).toMatchObject({ phase: "error", error: expect.stringMatching(text) });
    session.dispose();
  }
});

test.each([
  ["NotAllowedError", /权限被拒绝|permission denied/],
  ["NotFoundError", /找不到所选麦克风|not found/],
  ["OverconstrainedError", /找不到所选麦克风|not found/],
  ["NotReadableError", /无法打开|Cannot open/],
  ["AbortError", /^words$/],
])("a microphone that fails with %s", (name, text) => {
  expect(microphoneError(new DOMException("words", name))).toMatch(text);
});
