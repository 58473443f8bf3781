import { setTimeout as delay } from "node:timers/promises";
import { LoadError } from "./LoadError.ts";
import type { Views } from "./View.ts";

/** The share of the time limit that is kept for reading a page that is still busy. */
const READING_SHARE = 0.2;
/** A page that has not changed this long, and asks for nothing, has shown what it has. */
const QUIET_MS = 400;

/** The HTML of a web page once its scripts have run, without the user's logins. Fails when the limit is over. */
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
      // Many pages fetch their content only after they have loaded.
      let before: string | undefined;
      while (timeLeft() > 0) {
        // Fails while a script of the page sends it elsewhere.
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
