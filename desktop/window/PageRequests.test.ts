import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { PassThrough } from "node:stream";
import { expect, onTestFinished, test } from "vitest";
import { until } from "../../e2e/support/TestHost.ts";
import { DevToolsConnection, DevToolsSession } from "../browser/DevToolsConnection.ts";
import { PageFiles } from "./PageFiles.ts";
import { PageRequests } from "./PageRequests.ts";

test("a page that is not prepared yet gets its document, but its program only afterwards", async () => {
  const folder = mkdtempSync(join(tmpdir(), "tavo-page-"));
  onTestFinished(() => rmSync(folder, { recursive: true, maxRetries: 5 }));
  writeFileSync(join(folder, "index.html"), '<script type="module" src="/main.js"></script>');
  writeFileSync(join(folder, "main.js"), "");
  const pages = new PageFiles(folder, "");
  // Read already, the script would be served first if nothing held it.
  await pages.get("/main.js");

  const [toBrowser, fromBrowser] = [new PassThrough(), new PassThrough()];
  const served: string[] = [];
  toBrowser.on("data", (data) => {
    for (const text of String(data).split("\0").slice(0, -1)) {
      const { method, params } = JSON.parse(text);
      if (method === "Fetch.fulfillRequest") served.push(params.requestId);
    }
  });
  const origin = "https://app.example.localhost";
  const ask = (path: string, resourceType: string) => {
    const params = { requestId: path, request: { url: origin + path, headers: {} }, resourceType };
    fromBrowser.write(`${JSON.stringify({ method: "Fetch.requestPaused", params, sessionId: "page" })}\0`);
  };
  const session = new DevToolsSession(new DevToolsConnection(toBrowser, fromBrowser), "page");
  const prepared = Promise.withResolvers<void>();
  void new PageRequests(session, origin, pages).start(prepared.promise);

  ask("/main.js", "Script");
  ask("/", "Document");
  await until(() => served.length > 0);
  expect(served).toEqual(["/"]);
  prepared.resolve();
  await until(() => served.includes("/main.js"));
});
