import { getDesktopFetch, isProxyTimeoutError } from "../../shell/api/proxyFetch.ts";
import { delay } from "../../shell/boot/backendHealth.ts";

/** Far more than platforms take to confirm a message. After that nobody knows whether it has arrived. */
const CONFIRMATION_LIMIT_MS = 60_000;

/** Together a minute, in which most networks are back. Whoever gets an error in place of his answer asks once more. */
const RETRY_DELAYS_MS = [1000, 3000, 8000, 20_000, 40_000];
/** Whoever answers so has not done what it was asked for. */
const OUT_OF_ORDER = [429, 500, 502, 503];

export const getPlatformFetch = () => getDesktopFetch(CONFIRMATION_LIMIT_MS);

/** Asks a platform's API, and asks again while it can't be reached or is out of order. What it refuses stays refused. */
export async function askPlatform(url: string, init?: RequestInit): Promise<Response> {
  const fetchOutside = await getPlatformFetch();
  for (const wait of RETRY_DELAYS_MS) {
    try {
      const response = await fetchOutside(url, init);
      if (!OUT_OF_ORDER.includes(response.status)) return response;
    } catch (error) {
      if (isProxyTimeoutError(error)) throw error;
    }
    await delay(wait);
  }
  return fetchOutside(url, init);
}
