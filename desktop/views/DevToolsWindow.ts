import type { Protocol } from "devtools-protocol";
import type { DevToolsSession } from "../browser/DevToolsConnection.ts";
import type { AppWindow } from "../window/AppWindow.ts";
import type { WindowTarget } from "../window/WindowBrowser.ts";
import type { ViewProcess } from "./ViewProcess.ts";

const ORIGIN = "https://devtools.localhost";
const FILES = "devtools://devtools/bundled";

/**
 * The developer tools speak to the page through a `WebSocket`. This replacement passes the messages to the host, since
 * every account of the computer could connect to a real port.
 */
const socketThroughUs = `window.WebSocket = class {
  constructor() {
    window.fromPage = (data) => this.onmessage({ data });
    queueMicrotask(() => this.onopen());
  }
  send(message) { toPage(message); }
  close() {}
}`;

const readFile = `async (address) => {
  const answer = await fetch(address);
  return { type: answer.headers.get("Content-Type"), body: new Uint8Array(await answer.arrayBuffer()).toBase64() };
}`;

/** Opens the browser's own developer tools for one web page, in a window beside the given one. */
export async function openDevToolsWindow(
  beside: AppWindow,
  process: ViewProcess,
  targetId: string,
): Promise<WindowTarget> {
  const target = await beside.openForeignWindow();
  const { session } = target;
  const [relay] = await Promise.all([
    process.relay(
      (message) => session.post("Runtime.evaluate", { expression: `fromPage(${JSON.stringify(message)})` }),
      targetId,
    ),
    serveFiles(session, process),
    session.send("Page.enable"),
    session.send("Page.addScriptToEvaluateOnNewDocument", { source: socketThroughUs }),
    session.send("Runtime.enable"),
    session.send("Runtime.addBinding", { name: "toPage" }),
  ]);
  session.on<Protocol.Runtime.BindingCalledEvent>("Runtime.bindingCalled", ({ payload }) =>
    relay.receive(payload),
  );
  void session.ended.then(() => relay.close());
  await session.send("Page.navigate", { url: `${ORIGIN}/devtools_app.html?ws=page/${targetId}` });
  return target;
}

/**
 * Serves the files of the developer tools. The window's browser would crash if it opened them at their `devtools:`
 * address, so a page of the headless browser reads them for it.
 */
async function serveFiles(session: DevToolsSession, process: ViewProcess): Promise<void> {
  const reader = await process.createPage(false);
  void session.ended.then(reader.close);
  await reader.session.send("Page.navigate", { url: `${FILES}/devtools_compatibility.js` });
  session.on<Protocol.Fetch.RequestPausedEvent>("Fetch.requestPaused", async ({ requestId, request }) => {
    const expression = `(${readFile})(${JSON.stringify(FILES + new URL(request.url).pathname)})`;
    const answer = await reader.session
      .send<Protocol.Runtime.EvaluateResponse>("Runtime.evaluate", {
        expression,
        awaitPromise: true,
        returnByValue: true,
      })
      .catch(() => undefined);
    const { type, body } = answer?.result.value ?? {};
    session.post("Fetch.fulfillRequest", {
      requestId,
      responseCode: type ? 200 : 404,
      responseHeaders: [{ name: "Content-Type", value: type ?? "text/plain" }],
      body,
    });
  });
  await session.send("Fetch.enable", { patterns: [{ urlPattern: `${ORIGIN}/*` }] });
}
