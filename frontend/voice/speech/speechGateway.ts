import { create } from "zustand";
import { getSecret, setSecret } from "../../settings/providers/secretStore.ts";
import { serviceAddress } from "../../shell/services.ts";

const KEY_SECRET = "speech:gateway-key";

export const hasSpeechService = () => serviceAddress("speech") !== undefined;

export const readSpeechKey = () => getSecret(KEY_SECRET);

/** Whether the speech service refused the key at the last request. */
export const useSpeechKey = create(() => ({ isRefused: false }));

export async function saveSpeechKey(key: string): Promise<void> {
  await setSecret(KEY_SECRET, key);
  useSpeechKey.setState({ isRefused: false });
}

/** The speech service answered with an HTTP error. */
export class SpeechGatewayError extends Error {
  override readonly name = "SpeechGatewayError";
  readonly status: number;

  constructor(status: number, message: string) {
    super(message);
    this.status = status;
  }
}

/** Reads the key anew for each request, so that a changed key is used at once. */
export async function askSpeechGateway(
  path: string,
  body: object | Promise<object>,
  signal: AbortSignal,
): Promise<Response> {
  const address = serviceAddress("speech", path);
  if (!address) throw new Error("This installation has no speech service");
  const [key, request] = await Promise.all([readSpeechKey(), body]);
  const response = await fetch(address, {
    method: "POST",
    headers: { "Content-Type": "application/json", Authorization: `Bearer ${key}` },
    body: JSON.stringify(request),
    signal,
  });
  useSpeechKey.setState({ isRefused: response.status === 401 });
  return response;
}

/** The text of an error response, cut to 200 characters. */
export async function detailOf(response: Response): Promise<string> {
  return (await response.text().catch(() => "")).slice(0, 200);
}
