import { encodePcm16Wav } from "../listening/wav.ts";

export const TARGET_SAMPLE_RATE = 16_000;

/** Turns what the browser has recorded, in whichever format, into the WAV file that the recogniser takes. */
export async function toWav(recording: Blob): Promise<Blob> {
  // `decodeAudioData` resamples the sound to the rate of its context. An offline context needs no loudspeaker.
  const decoder = new OfflineAudioContext(1, 1, TARGET_SAMPLE_RATE);
  const sound = await decoder.decodeAudioData(await recording.arrayBuffer());
  return encodePcm16Wav(downmixToMono(sound), TARGET_SAMPLE_RATE);
}

export function downmixToMono(
  sound: Pick<AudioBuffer, "length" | "numberOfChannels" | "getChannelData">,
): Float32Array {
  const mono = new Float32Array(sound.length);
  for (let channel = 0; channel < sound.numberOfChannels; channel++) {
    const samples = sound.getChannelData(channel);
    for (let at = 0; at < mono.length; at++)
      mono[at] = (mono[at] as number) + (samples[at] as number) / sound.numberOfChannels;
  }
  return mono;
}
