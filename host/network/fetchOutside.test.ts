import { once } from "node:events";
import { createServer } from "node:http";
import { type AddressInfo, createServer as createTcpServer, type Socket } from "node:net";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import type { OutsideRequest } from "../../shared/api/outsideFetch.ts";
import { fetchOutside } from "./fetchOutside.ts";

const picture = Buffer.from([0x89, 0x50, 0xff, 0x00]);
/** Answers with the request's own headers; some paths in ways of their own. */
const outside = createServer((request, response) => {
  if (request.url === "/silent") return;
  if (request.url === "/endless") {
    const more = () => response.write(Buffer.alloc(2 ** 20));
    response.on("drain", more);
    more();
  } else if (request.url === "/moved") response.writeHead(302, { Location: "/missing" }).end();
  else if (request.url === "/missing") response.writeHead(404).end("gone");
  else if (request.url === "/picture") response.end(picture);
  else response.end(JSON.stringify({ method: request.method, ...request.headers }));
});
let base: string;
beforeAll(async () => {
  await new Promise<void>((resolve) => outside.listen(0, "127.0.0.1", resolve));
  base = `http://127.0.0.1:${(outside.address() as AddressInfo).port}`;
});
afterAll(() => {
  outside.closeAllConnections();
  outside.close();
});

const ask = (path: string, options = {}) => fetchOutside({ url: base + path, ...options }, fetch);

test("a header of the caller takes the place of the default, whatever its case", async () => {
  const { body } = await ask("/", { headers: { accept: "text/html", "X-Own": "1" } });
  expect(JSON.parse(body)).toMatchObject({
    method: "GET",
    accept: "text/html",
    "x-own": "1",
    "user-agent": expect.stringContaining("TavoAgent/1.0"),
  });
});

test("what the outside host says is the answer, refusals and bytes too", async () => {
  expect(await ask("/moved")).toMatchObject({ ok: false, status: 404, body: "gone" });
  const { body } = await ask("/picture", { responseType: "base64" });
  expect(Buffer.from(body, "base64")).toEqual(picture);
});

test.each<[situation: string, request: Partial<OutsideRequest>, code: string, status: number]>([
  ["no address", { url: "" }, "INVALID_PARAMS", 400],
  ["no time", { timeout: 0 }, "TIMEOUT", 504],
  ["a text with a GET", { body: "x" }, "HTTP_FETCH_ERROR", 502],
  ["an answer without end", { url: "/endless" }, "HTTP_FETCH_ERROR", 502],
  ["a closed port", { url: "http://127.0.0.1:9/" }, "HTTP_FETCH_ERROR", 502],
])("%s fails in its own way", async (_, { url = "/", ...options }, code, status) => {
  const address = url.startsWith("/") ? base + url : url;
  await expect(fetchOutside({ url: address, ...options }, fetch)).rejects.toMatchObject({ code, status });
});

test("a host that has the request and keeps silent is told as late", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const asked = once(outside, "request");
  const answer = expect(ask("/silent", { timeout: 50 })).rejects.toMatchObject({
    code: "TIMEOUT",
    status: 504,
  });
  await asked;
  vi.advanceTimersByTime(50);
  await answer;
});

test("what was never sent, for want of a connection, is not told as late", async () => {
  const connections: Socket[] = [];
  const mute = createTcpServer((socket) => connections.push(socket));
  onTestFinished(() => {
    for (const connection of connections) connection.destroy();
    mute.close();
  });
  await new Promise<void>((resolve) => mute.listen(0, "127.0.0.1", resolve));
  const url = `https://127.0.0.1:${(mute.address() as AddressInfo).port}/`;
  const sending = fetchOutside({ url, method: "POST", body: "Hello", timeout: 50 }, fetch);
  await expect(sending).rejects.toMatchObject({ code: "HTTP_FETCH_ERROR", status: 502 });
});
