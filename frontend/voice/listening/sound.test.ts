import { expect, test } from "vitest";
import { StreamResampler } from "./StreamResampler.ts";
import { encodePcm16Wav } from "./wav.ts";

test.each([48_000, 44_100, 16_000, 8000])(
  "a tone at %i Hz keeps its pitch, loudness and length, however its blocks are cut",
  (rate) => {
    const seconds = 2;
    const tone = Float32Array.from({ length: rate * seconds }, (_, at) =>
      Math.sin((2 * Math.PI * 440 * at) / rate),
    );
    const resampler = new StreamResampler(rate, 16_000, 512);
    const frames: Float32Array[] = [];
    for (let start = 0, size = 1; start < tone.length; start += size, size = (size * 7) % 1021)
      frames.push(...resampler.accept(tone.subarray(start, start + size)));
    const samples = frames.flatMap((frame) => [...frame]);
    expect(frames.every(({ length }) => length === 512)).toBe(true);
    expect(Math.abs(samples.length - 16_000 * seconds)).toBeLessThanOrEqual(512);
    const crossings = samples.filter((sample, at) => sample >= 0 && (samples[at - 1] ?? 0) < 0).length;
    expect(Math.abs(crossings - (440 * samples.length) / 16_000)).toBeLessThanOrEqual(1);
    expect(Math.max(...samples)).toBeGreaterThan(0.98);
  },
);

test("a WAV file has the header of its samples, and clips what is too loud", async () => {
  const wav = encodePcm16Wav(Float32Array.of(0, 1, -1, 0.5, -0.5, 3, -3), 16_000);
  const bytes = Buffer.from(await wav.arrayBuffer());
  expect(wav.type).toBe("audio/wav");
  expect(bytes.toString("latin1", 0, 4) + bytes.toString("latin1", 8, 16)).toBe("RIFFWAVEfmt ");
  expect(bytes.readUInt32LE(4)).toBe(bytes.length - 8);
  expect([20, 22, 32, 34].map((at) => bytes.readUInt16LE(at))).toEqual([1, 1, 2, 16]);
  expect([16, 24, 28, 40].map((at) => bytes.readUInt32LE(at))).toEqual([16, 16_000, 32_000, 14]);
  const samples = Array.from({ length: 7 }, (_, at) => bytes.readInt16LE(44 + at * 2));
  expect(samples).toEqual([0, 32767, -32768, 16384, -16384, 32767, -32768]);
});
