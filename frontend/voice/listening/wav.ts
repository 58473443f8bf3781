const HEADER_BYTES = 44;
const BYTES_PER_SAMPLE = 2;

/** Makes a WAV file with one channel of 16-bit samples. `samples` are between -1 and 1. */
export function encodePcm16Wav(samples: Float32Array, sampleRate: number): Blob {
  const dataBytes = samples.length * BYTES_PER_SAMPLE;
  const file = new DataView(new ArrayBuffer(HEADER_BYTES + dataBytes));
  const write = (at: number, text: string) => {
    for (let index = 0; index < text.length; index++) file.setUint8(at + index, text.charCodeAt(index));
  };
  write(0, "RIFF");
  file.setUint32(4, HEADER_BYTES - 8 + dataBytes, true);
  write(8, "WAVEfmt ");
  file.setUint32(16, 16, true);
  file.setUint16(20, 1, true);
  file.setUint16(22, 1, true);
  file.setUint32(24, sampleRate, true);
  file.setUint32(28, sampleRate * BYTES_PER_SAMPLE, true);
  file.setUint16(32, BYTES_PER_SAMPLE, true);
  file.setUint16(34, 16, true);
  write(36, "data");
  file.setUint32(40, dataBytes, true);
  // The user waits for this. `for…of` over half a minute of sound would take several times as long.
  for (let at = 0; at < samples.length; at++) {
    const clamped = Math.max(-1, Math.min(1, samples[at] as number));
    const value = Math.round(clamped * (clamped < 0 ? 32768 : 32767));
    file.setInt16(HEADER_BYTES + at * BYTES_PER_SAMPLE, value, true);
  }
  return new Blob([file.buffer as ArrayBuffer], { type: "audio/wav" });
}
