import { getSecret, setSecret } from "../../settings/providers/secretStore.ts";
import { serviceAddress } from "../../shell/services.ts";

const KEY_SECRET = "speech:gateway-key";

/** Whether this installation has a speech service at all. */
export const hasSpeechService = () => serviceAddress("speech") !== undefined;

export const readSpeechKey = () => getSecret(KEY_SECRET);
export const saveSpeechKey = (key: string) => setSecret(KEY_SECRET, key);

/** An answer that is no success. */
export class SpeechGatewayError extends Error {
  override readonly name = "SpeechGatewayError";
  readonly status: number;

  constructor(status: number, message: string) {
    super(message);
    this.status = status;
  }
}

/** The key is read anew for each request, so that a changed one holds at once. */
export async function askSpeechGateway(
  path: string,
  body: object | Promise<object>,
  signal: AbortSignal,
): Promise<Response> {
  const address = serviceAddress("speech", path);
  if (!address) throw new Error("This installation has no speech service");
  const [key, request] = await Promise.all([readSpeechKey(), body]);
  return fetch(address, {
    method: "POST",
    headers: { "Content-Type": "application/json", Authorization: `Bearer ${key}` },
    body: JSON.stringify(request),
    signal,
  });
}

/** What a refusal says, at most 200 characters of it. */
export async function detailOf(response: Response): Promise<string> {
  return (await response.text().catch(() => "")).slice(0, 200);
}
