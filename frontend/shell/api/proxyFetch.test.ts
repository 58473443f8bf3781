/*
 * Sends requests through a real host to a small local server, which plays the outside server and
 * echoes what reached it. The stubbed `window` supplies the host's address and token, and the path
 * of each request picks the server's behaviour. Answers, failures and the time-out header are then
 * checked from the caller's side.
 */
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { TestHost } from "../../../e2e/support/TestHost.ts";
import {
  getDesktopFetch,
  isProxyTimeoutError,
  proxyFetch,
  TAVO_PROXY_TIMEOUT_HEADER,
  takeProxyTimeout,
} from "./proxyFetch.ts";

let host: TestHost;
let server: Server;
let outside: string;

beforeAll(async () => {
  host = await TestHost.start();
  const { apiBaseInNode: apiBase, apiToken } = host;
  vi.stubGlobal("window", { __TAVOAGENT_CONFIG__: { apiBase, apiToken } });
  // Answers with the status that the path names, and tells what it was asked.
  server = createServer(async (request, response) => {
    // Never answering keeps the request open until a time limit ends it. Destroying the socket on
    // the next line fails a request that had already arrived, so there `isSent` must be true.
    if (request.url === "/never") return;
    if (request.url === "/dropped") return request.socket.destroy();
    const { method, headers } = request;
    // The path is the status: "/404" loses its slash and becomes 404.
    response.writeHead(Number(request.url?.slice(1)), { "x-answer": "yes" });
    response.end(JSON.stringify({ method, headers, body: await text(request) }));
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  outside = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(async () => {
  // `close` alone waits for open requests to end, and the one to "/never" may still be open.
  server.closeAllConnections();
  server.close();
  vi.unstubAllGlobals();
  await host.dispose();
});

test("a request object's method, headers and text reach the outside host, the time-out does not", async () => {
  const request = new Request(`${outside}/404`, {
    method: "POST",
    headers: { "X-Api-Key": "k", [TAVO_PROXY_TIMEOUT_HEADER]: "5000" },
    body: "你好",
  });
  const answer = await proxyFetch(request);
  expect([answer.ok, answer.status, answer.headers.get("x-answer")]).toEqual([false, 404, "yes"]);
  const asked = await answer.json();
  expect(asked).toMatchObject({ method: "POST", headers: { "x-api-key": "k" }, body: "你好" });
  expect(asked.headers).not.toHaveProperty(TAVO_PROXY_TIMEOUT_HEADER);

  // What the call names goes before the request object.
  const put = await proxyFetch(request, { method: "PUT", body: new URLSearchParams({ q: "a b" }) });
  expect(await put.json()).toMatchObject({ method: "PUT", body: "q=a+b" });
});

// The `Response` constructor throws for these statuses if it gets any body, even an empty string,
// so `proxyFetch` has to pass null.
test.each([204, 304])("an answer %i has no body", async (status) => {
  const answer = await proxyFetch(new URL(`${outside}/${status}`));
  expect([answer.status, answer.body]).toEqual([status, null]);
});

test("what cannot be sent, reached or awaited fails, each in its own way", async () => {
  // The byte 0xff occurs nowhere in valid UTF-8. Given in `init`, the array is refused for its
  // type; inside a `Request`, it is read and fails in the strict decoder. Both ways end in a
  // `TypeError`, before the host is called.
  const bytes = new Uint8Array([0xff, 0xfe]);
  await expect(proxyFetch(`${outside}/200`, { method: "POST", body: bytes })).rejects.toThrow(TypeError);
  const request = new Request(`${outside}/200`, { method: "POST", body: bytes });
  await expect(proxyFetch(request)).rejects.toThrow(TypeError);
  const code = "HTTP_FETCH_ERROR";
  await expect(proxyFetch(`${outside}/dropped`)).rejects.toMatchObject({ code, isSent: true });
  // The server does not speak TLS.
  const unmade = proxyFetch(`${outside.replace("http:", "https:")}/200`);
  await expect(unmade).rejects.toMatchObject({ code, isSent: false });
  // The signal is aborted before the call, so `proxyFetch` throws without asking the host.
  const aborted = proxyFetch(`${outside}/never`, { signal: AbortSignal.abort() });
  await expect(aborted).rejects.toMatchObject({ name: "AbortError" });

  // The 100 ms travel to the host in the time-out header. The host gives up and reports it, and
  // the page only recognises the error.
  const impatient = await getDesktopFetch(100);
  const late = await impatient(`${outside}/never`).catch((error: unknown) => error);
  expect(isProxyTimeoutError(late)).toBe(true);
  expect(isProxyTimeoutError(new Error("Server responded 500"))).toBe(false);
});

// Zero, negative numbers and text that is no number fall back to 15 seconds. 1500.4 is rounded to
// 1500, and 400000 is cut to the maximum of 300000.
test.each([
  ["0", 15_000],
  ["-1", 15_000],
  ["soon", 15_000],
  ["1500.4", 1500],
  ["400000", 300_000],
])("the time-out header %j gives %i ms and leaves the headers", (value, milliseconds) => {
  // The name is in mixed case because a plain object, unlike `Headers`, keeps it so. The lookup
  // has to ignore case.
  const headers = { accept: "*/*", "X-TavoAgent-Proxy-Timeout-Ms": value };
  expect(takeProxyTimeout(headers)).toBe(milliseconds);
  expect(headers).toEqual({ accept: "*/*" });
});
