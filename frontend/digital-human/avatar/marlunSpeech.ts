import { getTexts } from "../../shell/i18n/language.ts";
import { digitalHumanTexts } from "../../shell/i18n/texts/digitalHuman.ts";
import { HandsFreeVoice } from "../../voice/listening/HandsFreeVoice.ts";
import { dedupeRepeatedText, hasMeaningfulText } from "../../voice/speech/recognizedText.ts";
import { hasSpeechService, readSpeechKey, SpeechGatewayError } from "../../voice/speech/speechGateway.ts";
import { streamAsr } from "../../voice/speech/streamAsr.ts";
import { synthesizeSpeech } from "../../voice/speech/synthesizeSpeech.ts";
import type { ListeningHandlers, MarlunSpeech, SpokenTime } from "../kit/contract.ts";
import { useMicrophone } from "./microphone.ts";

const RECOGNITION_LIMIT_MS = 45_000;
/** A fair's network often fails once. */
const ATTEMPTS = 2;

/** The figure's voice and ears; nothing where this installation cannot recognise or speak. */
export async function createMarlunSpeech(): Promise<MarlunSpeech | undefined> {
  const key = hasSpeechService() && (await readSpeechKey().catch(() => null));
  return key ? { synthesize: synthesizeSpeech, listen } : undefined;
}

/** It hears on while an utterance is recognised, so that "stop" behind a long sentence is not lost. */
function listen({ onReady, onStart, onText, onEnd, onProblem, onFailure }: ListeningHandlers): () => void {
  const ending = new AbortController();
  let recognition = Promise.resolve();

  const recognize = async (wav: Blob, spoken: SpokenTime, limit: AbortSignal) => {
    if (ending.signal.aborted) return;
    const signal = AbortSignal.any([ending.signal, limit]);
    let text = "";
    for (let attempt = 1; attempt <= ATTEMPTS; attempt++) {
      let heard = "";
      try {
        text = await streamAsr(
          wav,
          (piece) => {
            heard += piece;
            if (!signal.aborted) onText(dedupeRepeatedText(heard), spoken);
          },
          signal,
        );
        break;
      } catch (error) {
        if (!ending.signal.aborted && attempt === ATTEMPTS) onProblem(problemOf(error));
      }
    }
    if (!ending.signal.aborted) onEnd(hasMeaningfulText(text) ? dedupeRepeatedText(text) : "", spoken);
  };

  const voice = new HandsFreeVoice((wav, _, spoken) => {
    // Its time runs while it waits for those before it: nobody wants done what he asked for minutes ago.
    const limit = AbortSignal.timeout(RECOGNITION_LIMIT_MS);
    recognition = recognition.then(() => recognize(wav, spoken, limit));
    // The segmenter is still at work on this one.
    queueMicrotask(() => voice.finishRecognizing());
  });
  const stopFollowing = voice.store.subscribe(({ phase, recognizing, warning, error }, before) => {
    // One that the system has muted is open, and hears nobody.
    if (warning !== before.warning) onProblem(warning);
    if (phase === before.phase) return;
    if (before.phase === "starting" && phase === "idle") {
      useMicrophone.setState({ phase: "open" });
      onReady();
    }
    if (phase === "capturing") onStart();
    // Too short for a word.
    if (before.phase === "capturing" && !recognizing) onEnd("");
    if (phase === "error") onFailure(error);
  });
  useMicrophone.setState({ phase: "opening", isPaused: false });
  const stopPausing = useMicrophone.subscribe(({ isPaused }) => voice.setPaused(isPaused));
  void voice.start();
  return () => {
    stopFollowing();
    stopPausing();
    useMicrophone.setState({ phase: "closed" });
    ending.abort();
    voice.dispose();
  };
}

/** One sentence is lost, and whoever speaks should know whether to say it again. */
function problemOf(error: unknown): string {
  const { keyRefused, notRecognized } = getTexts(digitalHumanTexts);
  return error instanceof SpeechGatewayError && error.status === 401 ? keyRefused : notRecognized;
}
