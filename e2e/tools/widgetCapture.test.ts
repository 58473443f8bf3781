/*
 * Runs the widget capture call against a headless host and judges the picture by its size and one
 * pixel. `capture` turns the answer, success or failure, into one line of text, so the tests
 * compare strings. Widgets are green until something changes them, while the neighbouring server
 * and the script written to the home folder would turn a page red. The host gets a temporary
 * folder of its own, which the last test searches for leftovers.
 */
import { once } from "node:events";
import { mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import sharp from "sharp";
import { afterAll, beforeAll, expect, test } from "vitest";
import { captureWidget, type WidgetCaptureRequest } from "../../shared/api/widgetCapture.ts";
import { TestHost } from "../support/TestHost.ts";

const GREEN = "0,128,0";

let host: TestHost;
let temporary: string;
/**
 * Filled by the server below with the address of each request; the second test expects it still
 * empty after its widgets.
 */
const reached: string[] = [];
const neighbour = createServer((request, response) => {
  reached.push(String(request.url));
  response.writeHead(200, { "content-type": "text/html" }).end("<body bgcolor=red>");
});

beforeAll(async () => {
  temporary = await mkdtemp(join(tmpdir(), "widget-"));
  host = await TestHost.start({ window: "headless", env: { TMPDIR: temporary } });
  // Port 0 lets the system choose a free one; its number can be read from address() after this
  // event.
  await once(neighbour.listen(0, "127.0.0.1"), "listening");
});
afterAll(async () => {
  neighbour.close();
  // The host has the folder as its TMPDIR, so it ends before the folder is removed.
  await host.dispose();
  await rm(temporary, { recursive: true, force: true, maxRetries: 5 });
});

const page = (body: string) =>
  `<!DOCTYPE html><html><body style="margin:0;background:green">${body}</body></html>`;

/** The picture's size, and the colour at the middle of its lower edge. */
async function capture(request: WidgetCaptureRequest): Promise<string> {
  const answer = await host.call(captureWidget, request);
  if (!answer.success) return `${answer.status} ${answer.error.code}: ${answer.error.message}`;
  const picture = sharp(Buffer.from(answer.data.pngBase64, "base64"));
  const { width, height } = await picture.metadata();
  expect(answer.data).toMatchObject({ width, height });
  // Rows count from 0, so the lowest is height - 1: a picture of 700x5000 is read at left 350, top
  // 4999.
  const corner = { left: Math.floor(width / 2), top: height - 1, width: 1, height: 1 };
  return `${width}x${height} ${(await picture.extract(corner).removeAlpha().raw().toBuffer()).join()}`;
}

// The first widget is 4990 + 10 = 5000 pixels high. Its end turns blue if the doctype gave
// standards mode and the character was decoded as one, not as its three UTF-8 bytes; otherwise the
// sampled pixel stays green.
test.each<[string, WidgetCaptureRequest, string]>([
  [
    "a tall widget is taken whole, as its scripts leave it",
    {
      width: 700,
      html: page(`<div style="height:4990px"></div><div id=end style="height:10px"></div>
        <script>if (document.compatMode === "CSS1Compat" && "椅".length === 1) end.style.background = "blue"</script>`),
    },
    "700x5000 0,0,255",
  ],
  ["a small one fills the least page", { width: 100, html: page("Hi") }, `320x600 ${GREEN}`],
  ["one that is too long has no picture", { html: "x".repeat(2_000_001) }, "500 CAPTURE_FAILED: 截图失败"],
  ["blanks are no widget", { html: " " }, "400 INVALID_PARAMS: html is required"],
])("%s", async (_, request, outcome) => {
  expect(await capture(request)).toBe(outcome);
});

test("a widget reaches neither a server of this computer nor a file", async () => {
  const server = `http://127.0.0.1:${(neighbour.address() as AddressInfo).port}`;
  const secrets = {
    "secret.js": 'document.body.style.background = "red"',
    "secret.html": "<body bgcolor=red>",
  };
  for (const [name, text] of Object.entries(secrets)) await writeFile(join(host.home, name), text);
  const folder = pathToFileURL(host.home).href;
  // Acts 50 ms after the load event, so the navigation starts from a page that has finished
  // loading.
  const afterLoading = (script: string) =>
    page(`<script>onload = () => setTimeout(() => { ${script} }, 50)</script>`);
  const widgets = [
    page(`<img src="${server}/image"><script src="${folder}/secret.js"></script>
      <iframe src="${folder}/secret.html" style="position:fixed;inset:0;width:100%;height:100%;visibility:hidden"></iframe>
      <script type="speculationrules">{"prefetch":[{"urls":["${server}/prefetch"]}]}</script>
      <script>fetch("${server}/fetch"); new WebSocket("${server.replace("http", "ws")}/socket"); open("${server}/window")</script>`),
    afterLoading(`location = "${server}/navigation"`),
    afterLoading(`location = "${folder}/secret.html"`),
  ];
  for (const html of widgets) expect(await capture({ html })).toBe(`800x600 ${GREEN}`);
  expect(reached).toEqual([]);
});

test("a widget that never ends leaves no page and no file", async () => {
  const html = page("<script>for (;;);</script>");
  expect(await capture({ html })).toBe("500 CAPTURE_ERROR: 加载页面超时（12 秒）");
  expect((await readdir(temporary)).filter((name) => name.includes("widget"))).toEqual([]);
  const portFile = join(host.dataDirectory, "views", "profile", "DevToolsActivePort");
  // The browser writes its debugging port on the first line of this file; /json under that port
  // lists the open pages with their addresses.
  const [port] = (await readFile(portFile, "utf8")).split("\n");
  await expect
    .poll(async () => (await fetch(`http://127.0.0.1:${port}/json`)).text())
    .not.toContain("widget-capture");
});
