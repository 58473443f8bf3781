import { askSpeechGateway, detailOf, SpeechGatewayError } from "./speechGateway.ts";

const MODEL = "qwen3-tts-flash";
const VOICE = "Cherry";
/** While the program waits for the sound, it does not listen to the user, so it must not wait long. */
const LIMIT_MS = 15_000;

export async function synthesizeSpeech(text: string, stop: AbortSignal): Promise<Blob> {
  const signal = AbortSignal.any([stop, AbortSignal.timeout(LIMIT_MS)]);
  const request = { model: MODEL, input: text, voice: VOICE, response_format: "wav" };
  const response = await askSpeechGateway("/v1/audio/speech", request, signal);
  if (!response.ok) {
    const detail = await detailOf(response);
    const text = `语音合成接口返回 ${response.status}${detail && `：${detail}`}`;
    throw new SpeechGatewayError(response.status, text);
  }
  const bytes = await response.arrayBuffer();
  if (bytes.byteLength === 0) throw new Error("语音合成接口未返回音频数据");
  const [type] = (response.headers.get("content-type") ?? "").split(";");
  return new Blob([bytes], { type: type?.trim() || "audio/wav" });
}
