import type { Protocol } from "devtools-protocol";
import type { DevToolsConnection } from "../browser/DevToolsConnection.ts";

/** Headers about the response as it was sent. `fetch` has already decompressed the body, so they no longer fit. */
const travelHeaders = ["content-encoding", "content-length", "transfer-encoding"];

/**
 * Answers a request that the browser has paused, using `fetchFrom`. Redirects are returned as they are, and the browser
 * follows them.
 */
export async function fetchForPage(
  connection: DevToolsConnection,
  { requestId, request }: Protocol.Fetch.RequestPausedEvent,
  fetchFrom: typeof fetch,
): Promise<void> {
  const { url, method, headers, postDataEntries } = request;
  const body =
    postDataEntries && Buffer.concat(postDataEntries.map(({ bytes = "" }) => Buffer.from(bytes, "base64")));
  try {
    const answer = await fetchFrom(url, { method, headers, redirect: "manual", ...(body && { body }) });
    const kept = [...answer.headers].filter(([name]) => !travelHeaders.includes(name));
    await connection.send("Fetch.fulfillRequest", {
      requestId,
      responseCode: answer.status,
      responseHeaders: kept.map(([name, value]) => ({ name, value })),
      body: Buffer.from(await answer.arrayBuffer()).toString("base64"),
    });
  } catch {
    await connection.send("Fetch.failRequest", { requestId, errorReason: "ConnectionFailed" });
  }
}
