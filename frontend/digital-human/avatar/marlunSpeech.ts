import { HandsFreeVoice } from "../../voice/listening/HandsFreeVoice.ts";
import { dedupeRepeatedText, hasMeaningfulText } from "../../voice/speech/recognizedText.ts";
import { hasSpeechService, readSpeechKey } from "../../voice/speech/speechGateway.ts";
import { streamAsr } from "../../voice/speech/streamAsr.ts";
import { synthesizeSpeech } from "../../voice/speech/synthesizeSpeech.ts";
import type { ListeningHandlers, MarlunSpeech } from "../kit/contract.ts";

const RECOGNITION_LIMIT_MS = 45_000;

/** The figure's voice and ears; nothing where this installation cannot recognise or speak. */
export async function createMarlunSpeech(): Promise<MarlunSpeech | undefined> {
  const key = hasSpeechService() && (await readSpeechKey().catch(() => null));
  return key ? { synthesize: synthesizeSpeech, listen } : undefined;
}

/** It hears on while an utterance is recognised, so that "stop" behind a long sentence is not lost. */
function listen({ onReady, onStart, onText, onEnd, onFailure }: ListeningHandlers): () => void {
  const ending = new AbortController();
  let recognition = Promise.resolve();

  const recognize = async (wav: Blob) => {
    if (ending.signal.aborted) return;
    const signal = AbortSignal.any([ending.signal, AbortSignal.timeout(RECOGNITION_LIMIT_MS)]);
    let heard = "";
    let text = "";
    try {
      text = await streamAsr(
        wav,
        (piece) => {
          heard += piece;
          if (!signal.aborted) onText(dedupeRepeatedText(heard));
        },
        signal,
      );
    } catch {
      // One sentence is lost, and whoever speaks says it again.
    }
    if (!ending.signal.aborted) onEnd(hasMeaningfulText(text) ? dedupeRepeatedText(text) : "");
  };

  const voice = new HandsFreeVoice((wav) => {
    recognition = recognition.then(() => recognize(wav));
    // The segmenter is still at work on this one.
    queueMicrotask(() => voice.finishRecognizing());
  });
  const stopFollowing = voice.store.subscribe(({ phase, recognizing, error }, before) => {
    if (phase === before.phase) return;
    if (before.phase === "starting" && phase === "idle") onReady();
    if (phase === "capturing") onStart();
    // Too short for a word.
    if (before.phase === "capturing" && !recognizing) onEnd("");
    if (phase === "error") onFailure(error);
  });
  void voice.start();
  return () => {
    stopFollowing();
    ending.abort();
    voice.dispose();
  };
}
