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
/** Attempts to recognise an utterance. At trade fairs, where the avatar is shown, the network often fails once. */
const ATTEMPTS = 2;

/** What the avatar needs to speak and to hear. Undefined if there is no speech service, or no key for it. */
export async function createMarlunSpeech(): Promise<MarlunSpeech | undefined> {
  const key = hasSpeechService() && (await readSpeechKey().catch(() => null));
  return key ? { synthesize: synthesizeSpeech, listen } : undefined;
}

/** Goes on listening while an utterance is recognised. Otherwise a "stop" after a long sentence would be lost. */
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
    // The limit includes the time in which this utterance waits for earlier ones: nobody wants the avatar to do what he
    // asked for minutes ago.
    const limit = AbortSignal.timeout(RECOGNITION_LIMIT_MS);
    recognition = recognition.then(() => recognize(wav, spoken, limit));
    // Not at once, because the voice detector is still handling this utterance when it calls this function.
    queueMicrotask(() => voice.finishRecognizing());
  });
  const stopFollowing = voice.store.subscribe(({ phase, recognizing, warning, error }, before) => {
    // A warning says why an open microphone hears nobody, for example because the system has muted it.
    if (warning !== before.warning) onProblem(warning);
    if (phase === before.phase) return;
    if (before.phase === "starting" && phase === "idle") {
      useMicrophone.setState({ phase: "open" });
      onReady();
    }
    if (phase === "capturing") onStart();
    // The sound was not sent to recognition, for example because it was too short for a word. So the utterance ends
    // here.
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

/** The message for an utterance that could not be recognised. It tells whether it can help to say it again. */
function problemOf(error: unknown): string {
  const { keyRefused, notRecognized } = getTexts(digitalHumanTexts);
  return error instanceof SpeechGatewayError && error.status === 401 ? keyRefused : notRecognized;
}
