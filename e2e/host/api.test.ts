import { request } from "node:http";
import { afterAll, beforeAll, expect, test } from "vitest";
import { PAGE_ORIGIN } from "../../shared/pages.ts";
import { TestHost } from "../support/TestHost.ts";

const BODY_LIMIT = 52_428_800;

let host: TestHost;
beforeAll(async () => {
  host = await TestHost.start({ window: "headless" });
});
afterAll(() => host?.dispose());

interface Sent {
  method?: string;
  path: string;
  /** The right one unless given; null sends none. */
  token?: string | null;
  headers?: Record<string, string>;
  body?: string;
}

/** Sends what `fetch` would correct or refuse. */
function send({ method = "GET", path, token = host.apiToken, headers = {}, body }: Sent) {
  const { hostname, port, pathname } = new URL(host.apiBase);
  return new Promise<{ status?: number; origin?: string; body: unknown }>((resolve, reject) => {
    const sent = request(
      {
        hostname,
        port,
        method,
        path: pathname + path,
        headers: { ...(token !== null && { "X-TavoAgent-Token": token }), ...headers },
      },
      async (answer) => {
        const text = (await answer.toArray()).join("");
        resolve({
          status: answer.statusCode,
          origin: answer.headers["access-control-allow-origin"],
          body: text && JSON.parse(text),
        });
      },
    );
    sent.on("error", reject).end(body);
  });
}

const json = { "Content-Type": "application/json" };
const refused = (status: number, code: string, message: string) => ({
  status,
  body: { success: false, error: { code, message } },
});
const unauthorized = refused(401, "UNAUTHORIZED", "Invalid token");
const notAnObject = refused(400, "INVALID_JSON", "The body must be a JSON object or list");
/** A command of exactly this many bytes. */
const commandOf = (bytes: number) => `{"cmd":"x","args":"${"a".repeat(bytes - 21)}"}`;

test.for<[situation: string, sent: Sent, answer: object]>([
  ["no token", { path: "/fs/exists?path=/", token: null }, unauthorized],
  ["a wrong token", { path: "/fs/exists?path=/", token: "wrong" }, unauthorized],
  ["a disguised address without a token", { path: "/../../%61pi/%761/fs/exists", token: null }, unauthorized],
  ["another method on the open route", { method: "POST", path: "/health", token: null }, unauthorized],
  ["an unknown route", { path: "/nowhere" }, refused(404, "NOT_FOUND", "Endpoint not found")],
  [
    "an unknown method",
    { method: "PURGE", path: "/health" },
    refused(404, "NOT_FOUND", "Endpoint not found"),
  ],
  ["a broken body", { method: "POST", path: "/invoke", headers: json, body: '{"cmd":' }, notAnObject],
  ["a body that is no record", { method: "POST", path: "/invoke", headers: json, body: "3" }, notAnObject],
  [
    "the largest body",
    { method: "POST", path: "/invoke", headers: json, body: commandOf(BODY_LIMIT) },
    { status: 200, body: { success: true, data: { ok: true } } },
  ],
  [
    "one byte more",
    { method: "POST", path: "/invoke", headers: json, body: commandOf(BODY_LIMIT + 1) },
    refused(413, "BODY_TOO_LARGE", "Request body is too large"),
  ],
  [
    "the question of a foreign page",
    {
      method: "OPTIONS",
      path: "/invoke",
      token: null,
      headers: { Origin: "https://example.com", "Access-Control-Request-Method": "POST" },
    },
    { ...unauthorized, origin: undefined },
  ],
  [
    "a foreign name for this computer",
    { path: "/health", headers: { Host: "example.com" } },
    refused(403, "FORBIDDEN", "Unknown host name"),
  ],
  [
    "a refusal that the own page must read",
    { path: "/health?%zz/%zz", method: "POST", token: null, headers: { Origin: PAGE_ORIGIN } },
    { ...unauthorized, origin: PAGE_ORIGIN },
  ],
])("the exact answer to %s, and the host goes on", async ([, sent, answer]) => {
  expect(await send(sent)).toMatchObject(answer);
  expect(await send({ path: "/health", token: null })).toMatchObject({ status: 200 });
});

test("the page gets answers while more streams are open than a browser has connections", async () => {
  const page = await host.page();
  const answers = await page.evaluate(
    async ({ base, token, tooMuch }) => {
      const openStream = async (name: string) => {
        const address = base.replace("127.0.0.1", name);
        const stream = await fetch(`${address}/events/stream`, { headers: { "X-TavoAgent-Token": token } });
        return stream.body?.getReader().read();
      };
      // One more than the browser's six to a single name.
      await Promise.all([1, 2, 3, 4, 5, 6, 7].map((run) => openStream(`r${run}.localhost`)));
      const health = await fetch(`${base}/health`);
      const refusal = await fetch(`${base}/invoke`, {
        method: "POST",
        headers: { "X-TavoAgent-Token": token, "Content-Type": "application/json" },
        // A text of this size would keep the attached test busy for seconds.
        body: new Blob([" ".repeat(tooMuch)]),
      });
      return { status: health.status, refusal: await refusal.json() };
    },
    { base: host.apiBase, token: host.apiToken, tooMuch: BODY_LIMIT + 1 },
  );
  expect(answers).toMatchObject({ status: 200, refusal: { error: { code: "BODY_TOO_LARGE" } } });
});
