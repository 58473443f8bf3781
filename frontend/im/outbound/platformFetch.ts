import { getDesktopFetch, isProxyTimeoutError, ProxyFetchError } from "../../shell/api/proxyFetch.ts";
import { delay } from "../../shell/boot/backendHealth.ts";

/** Far more than platforms take to confirm a message. After that nobody knows whether it has arrived. */
const CONFIRMATION_LIMIT_MS = 60_000;

/** Together a minute, in which most networks are back. Whoever gets an error in place of his answer asks once more. */
const RETRY_DELAYS_MS = [1000, 3000, 8000, 20_000, 40_000];
/** With these answers a platform has surely not taken the message: it is sent again. */
const BUSY = [429, 503];
/** With these it may have taken the message: sent again, it could arrive twice. */
const BROKEN = [500, 502, 504];

/**
 * Asks a platform once. What fails on its way and may have arrived fails like an answer that is late: nobody gets a message
 * twice. `isHarmless`: it may be asked for any number of times.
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

/** Asks a platform's API, and asks again while that has surely not been heard. */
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
