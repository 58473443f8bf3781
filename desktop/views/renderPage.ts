import { setTimeout as delay } from "node:timers/promises";
import { LoadError } from "./LoadError.ts";
import type { Views } from "./View.ts";

/** The share of the time limit that is reserved for reading the page, which may still be busy. */
const READING_SHARE = 0.2;
/** A page that hasn't changed for this long and has no open requests is taken to be complete. */
const QUIET_MS = 400;

/**
 * Returns the HTML of a web page after its scripts have run. The page is loaded without the user's logins. Fails when
 * the time limit is over.
 */
export async function renderPage(views: Views, url: string, limitMs = 5000): Promise<string> {
  if (!/^https?:/i.test(url)) throw new LoadError("ERR_DISALLOWED_URL_SCHEME", url);
  const view = views.createView({ isolated: true });
  const finished = new AbortController();
  const { signal } = finished;
  const lastMoment = performance.now() + limitMs * (1 - READING_SHARE);
  const timeLeft = () => Math.max(0, lastMoment - performance.now());
  const read = () => view.evaluate<string>("document.documentElement.outerHTML");

  const render = () =>
    view.withSession(async (session) => {
      const requests = new Set<string>();
      session.on<{ requestId: string }>("Network.requestWillBeSent", ({ requestId }) =>
        requests.add(requestId),
      );
      for (const end of ["Network.loadingFinished", "Network.loadingFailed"]) {
        session.on<{ requestId: string }>(end, ({ requestId }) => requests.delete(requestId));
      }
      await session.send("Network.enable", { maxPostDataSize: 1 });
      await view.load(url, timeLeft());
      // Many pages fetch their content only after they have loaded, so this waits until the HTML stops changing.
      let before: string | undefined;
      while (timeLeft() > 0) {
        // Reading fails while a script is taking the page to another address.
        const html = await read().catch(() => undefined);
        if (html !== undefined && html === before && requests.size === 0) break;
        before = html;
        await delay(Math.min(QUIET_MS, timeLeft()), undefined, { signal });
      }
      return read();
    });

  const failed = new Promise<never>((_, reject) => {
    view.loadFailed.on(({ name, url }) => reject(new LoadError(name, url)));
    delay(limitMs, undefined, { signal }).then(
      () => reject(new LoadError("ERR_TIMED_OUT", url)),
      () => {},
    );
  });
  try {
    return await Promise.race([render(), failed]);
  } finally {
    finished.abort();
    view.close();
  }
}
