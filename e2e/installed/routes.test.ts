import { afterAll, beforeAll, expect, test } from "vitest";
import { TestHost } from "../support/TestHost.ts";

let host: TestHost;
beforeAll(async () => {
  host = await TestHost.start();
});
afterAll(() => host.dispose());

/** The addresses are spelled out: callers outside the program rely on them. */
async function ask(route: string) {
  const [method, path = ""] = route.split(" ");
  return (await host.fetch(path, { method, ...(method !== "GET" && { body: "{}" }) })).json();
}

const unavailable = { ok: false, unavailable: true };

test.each([
  ["GET /update/check", { currentVersion: "web", hasUpdate: false, unavailable: true }],
  ["POST /update/install", unavailable],
  ["POST /update/relaunch", unavailable],
  ["POST /im/channels", { id: expect.stringMatching(/^ch-\d+$/) }],
  ["GET /im/channels", []],
  ["DELETE /im/channels/ch-1", { ok: true }],
  ["POST /im/send", { ok: true }],
  ["POST /computer/activate-app", { ok: true }],
])("in a run from the sources %s has its fixed answer", async (route, data) => {
  expect(await ask(route)).toEqual({ success: true, data });
});

test("every route that a domain offers the page is served", async () => {
  const below = (method: string, prefix: string, names: string) =>
    names.split(" ").map((name) => `${method} ${prefix}/${name}`);
  const unknown: string[] = [];
  for (const route of [
    ...below("GET", "/knowledge", "list read graph lint"),
    ...below("POST", "/knowledge", "categories documents import processed search"),
    "PUT /knowledge/documents",
    "DELETE /knowledge/documents",
    ...below("GET", "/wiki", "status read doctor"),
    ...below("POST", "/wiki", "scaffold query captures migrate"),
    ...below("GET", "/memory", "document content"),
    "POST /memory/document",
    "DELETE /memory/content",
    "POST /runtime-tools/r1/resolve",
    "POST /im/channel-push/r1/resolve",
    "GET /no/such/route",
  ]) {
    if ((await ask(route)).error?.message === "Endpoint not found") unknown.push(route);
  }
  expect(unknown).toEqual(["GET /no/such/route"]);
});
