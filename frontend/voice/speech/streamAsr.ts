import { toBase64 } from "../../shell/base64.ts";
import { format, getTexts } from "../../shell/i18n/language.ts";
import { compactPanelTexts } from "../../shell/i18n/texts/compactPanel.ts";
import { askSpeechGateway, detailOf, SpeechGatewayError } from "./speechGateway.ts";

const MODEL = "qwen3-asr-flash-2026-02-10";
const MAX_DETAIL_CHARACTERS = 200;

/** The text that is spoken in a WAV file; `onDelta` gets it piece by piece. */
export async function streamAsr(
  wav: Blob,
  onDelta: (text: string) => void,
  signal: AbortSignal,
): Promise<string> {
  const response = await askSpeechGateway("/v1/chat/completions", requestFor(wav), signal);
  const { errors } = getTexts(compactPanelTexts);
  if (!response.ok) {
    const { status } = response;
    const detail = await detailOf(response);
    const text = detail ? errors.asrHttpStatusDetail : errors.asrHttpStatus;
    throw new SpeechGatewayError(status, format(text, { status, detail }));
  }
  if (!response.body) throw new Error(errors.asrNoStream);
  let text = "";
  for await (const payload of payloadsOf(response.body)) {
    const error = extractError(payload);
    if (error) {
      throw new Error(format(errors.asrFailedDetail, { detail: error.slice(0, MAX_DETAIL_CHARACTERS) }));
    }
    const delta = extractDelta(payload);
    if (!delta) continue;
    text += delta;
    onDelta(delta);
  }
  return text;
}

async function requestFor(wav: Blob): Promise<object> {
  const data = `data:audio/wav;base64,${toBase64(new Uint8Array(await wav.arrayBuffer()))}`;
  return {
    model: MODEL,
    stream: true,
    modalities: ["text"],
    messages: [{ role: "user", content: [{ type: "input_audio", input_audio: { data } }] }],
  };
}

/** The JSON values of a stream of server-sent events; a line that holds none is passed over. */
async function* payloadsOf(body: ReadableStream<Uint8Array<ArrayBuffer>>): AsyncGenerator<unknown> {
  const reader = body.pipeThrough(new TextDecoderStream()).getReader();
  try {
    let buffer = "";
    for (let piece = await reader.read(); !piece.done; piece = await reader.read()) {
      const lines = (buffer + piece.value).split("\n");
      buffer = lines.pop() ?? "";
      for (const line of lines) {
        const payload = /^\s*data:(.*)$/.exec(line)?.[1]?.trim();
        if (!payload || payload === "[DONE]") continue;
        try {
          yield JSON.parse(payload);
        } catch (error) {
          if (!(error instanceof SyntaxError)) throw error;
        }
      }
    }
  } finally {
    // If the caller stops reading early, the request has to end too.
    void reader.cancel().catch(() => {});
  }
}

interface AsrPayload {
  choices?: { delta?: { content?: unknown }; message?: { content?: unknown } }[];
  delta?: unknown;
  error?: { message?: unknown; code?: unknown } | string;
}

export function extractDelta(payload: unknown): string | undefined {
  const { choices, delta }: AsrPayload = Object(payload);
  const [choice] = Array.isArray(choices) ? choices : [];
  const content = choice?.delta?.content ?? choice?.message?.content;
  return [content, delta].find((text) => typeof text === "string");
}

export function extractError(payload: unknown): string | undefined {
  const { error }: AsrPayload = Object(payload);
  if (!error) return undefined;
  const { message, code } = Object(error);
  const said = [message, code].find((text) => typeof text === "string" && text);
  return said ?? getTexts(compactPanelTexts).errors.asrFailed;
}
