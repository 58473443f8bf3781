/*
 * Checks that a request sent before the API exists is kept waiting at the port and then answered,
 * not refused.
 */
import { expect, test } from "vitest";
import { healthRoutes } from "./healthRoutes.ts";
import { LocalPort } from "./LocalPort.ts";
import { startHttpServer } from "./server.ts";

test("a page that is faster than the API gets its answer as soon as the API is there", async () => {
  const port = await LocalPort.take(0, "127.0.0.1");
  try {
    const answer = fetch(`http://127.0.0.1:${port.number}/api/v1/health`);
    // The request has to arrive before the server starts; otherwise the test would pass without
    // any waiting.
    await new Promise((resolve) => port.server.once("request", resolve));
    await startHttpServer({ port, isToken: () => true, pageOrigins: [], routes: [healthRoutes] });
    expect(await (await answer).json()).toMatchObject({ success: true });
  } finally {
    await port.release();
  }
});
