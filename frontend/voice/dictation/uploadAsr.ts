import { getTexts } from "../../shell/i18n/language.ts";
import { compactPanelTexts } from "../../shell/i18n/texts/compactPanel.ts";
import { serviceAddress } from "../../shell/services.ts";
import { TARGET_SAMPLE_RATE } from "./toWav.ts";

/** The user can neither cancel this request nor dictate again meanwhile, so it must end even without an answer. */
const TIMEOUT_MS = 60_000;

interface AsrAnswer {
  Result?: unknown;
  Data?: { Text?: string } | null;
  MessageText?: string;
}

/** The words of a recording; empty when nothing was said. */
export async function uploadAsr(wav: Blob, signal: AbortSignal): Promise<string> {
  const texts = getTexts(compactPanelTexts).errors;
  const body = new FormData();
  body.append("file", wav, "voice.wav");
  body.append("format", "wav");
  body.append("rate", String(TARGET_SAMPLE_RATE));
  const answer: AsrAnswer | null = await fetch(serviceAddress("account", "/api/speech/asr") ?? "", {
    method: "POST",
    body,
    credentials: "omit",
    signal: AbortSignal.any([signal, AbortSignal.timeout(TIMEOUT_MS)]),
  })
    .then((response) => response.json())
    .catch((cause) => {
      throw new Error(texts.recorderBadResponse, { cause });
    });
  if (!answer?.Result) throw new Error(answer?.MessageText || texts.recorderBadResponse);
  return answer.Data?.Text ?? "";
}
