import { getDesktopFetch, isProxyTimeoutError, ProxyFetchError } from "../../shell/api/proxyFetch.ts";
import { delay } from "../../shell/boot/backendHealth.ts";

/**
 * Platforms confirm a message much faster than this. Without a confirmation by then, nobody can tell whether the
 * message has arrived.
 */
const CONFIRMATION_LIMIT_MS = 60_000;

/**
 * The retries last a good minute, by which time most network failures are over. If they stopped earlier, people would
 * get an error instead of the answer, and ask again.
 */
const RETRY_DELAYS_MS = [1000, 3000, 8000, 20_000, 40_000];
/** With these HTTP statuses the platform has certainly not accepted the message, so it is sent again. */
const BUSY = [429, 503];
/** With these HTTP statuses the platform may have accepted the message: sent again, it could arrive twice. */
const BROKEN = [500, 502, 504];

/**
 * Sends a request once. If it fails but may have reached the platform, the error looks like a time-out, after which no
 * caller sends the message again. `isHarmless` marks a request that may be repeated, such as one for a user's name.
 */
export async function askPlatformOnce(
  url: string,
  init?: RequestInit,
  isHarmless = false,
): Promise<Response> {
  const fetchOutside = await getDesktopFetch(CONFIRMATION_LIMIT_MS);
  return fetchOutside(url, init).catch((error: Error) => {
    if (isHarmless || (error instanceof ProxyFetchError && !error.isSent)) throw error;
    throw new ProxyFetchError("TIMEOUT", error.message);
  });
}

/**
 * Sends a request to a platform's API. After a failure it is repeated only if the platform has certainly not accepted
 * it, or if a repetition does no harm.
 */
export async function askPlatform(
  url: string,
  init?: RequestInit,
  isHarmless = init?.method === undefined,
): Promise<Response> {
  const ask = async () => {
    const response = await askPlatformOnce(url, init, isHarmless);
    const { status } = response;
    if (BROKEN.includes(status) && !isHarmless) throw new ProxyFetchError("TIMEOUT", `HTTP ${status}`);
    return response;
  };
  for (const wait of RETRY_DELAYS_MS) {
    const response = await ask().catch((error) => {
      if (isProxyTimeoutError(error)) throw error;
    });
    if (response && ![...BUSY, ...BROKEN].includes(response.status)) return response;
    await delay(wait);
  }
  return ask();
}
