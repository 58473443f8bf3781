import { randomBytes } from "node:crypto";
import { rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import type { DevToolsSession } from "../../../desktop/browser/DevToolsConnection.ts";
import type { View, Views } from "../../../desktop/views/View.ts";
import type { WidgetCapture, WidgetCaptureRequest } from "../../../shared/api/widgetCapture.ts";
import { unlessAborted } from "../../../shared/unlessAborted.ts";
import { CDN_ALLOWLIST, WIDGET_POLICY } from "../../../shared/widgetPolicy.ts";

const MAX_HTML_CHARS = 2_000_000;
const MAX_SIDE = 16_384;
const NARROWEST = 320;
const DEFAULT_WIDTH = 800;
const INITIAL_HEIGHT = 600;

// Time for web fonts, scripts and the layout to settle.
const FIRST_PAINT_GRACE_MS = 600;
const RESIZE_SETTLE_MS = 400;

const LOAD_LIMIT_MS = 12_000;
const MEASURE_LIMIT_MS = 12_000;
const CAPTURE_LIMIT_MS = 10_000;

/**
 * Measures the widget. While it is higher than the hidden page, a scroll bar takes up some of the width, and
 * `scrollWidth` leaves that out. The picture has no scroll bar, so it is at least as wide as the whole page.
 */
const MEASURE = `(async () => {
  if (document.readyState !== "complete") await new Promise((loaded) => addEventListener("load", loaded));
  await new Promise((painted) => setTimeout(painted, ${FIRST_PAINT_GRACE_MS}));
  const { documentElement: root, body } = document;
  return {
    width: Math.max(root.scrollWidth, body?.scrollWidth ?? 0, innerWidth),
    height: Math.max(root.scrollHeight, body?.scrollHeight ?? 0, innerHeight),
  };
})()`;

/** Takes a picture of a widget on a hidden page, which stores no data. Returns undefined if the widget is too large. */
export async function captureHtmlWidget(
  views: Views,
  { html, width = DEFAULT_WIDTH }: WidgetCaptureRequest,
): Promise<WidgetCapture | undefined> {
  if (html.length > MAX_HTML_CHARS) return undefined;
  const file = join(tmpdir(), `tavo-widget-capture-${Date.now()}-${randomBytes(4).toString("hex")}.html`);
  const size = { width: within(NARROWEST, Math.round(width)), height: INITIAL_HEIGHT };
  const view = views.createView({ isolated: true, size, file });
  try {
    await writeFile(file, withPolicy(html), { flag: "wx", mode: 0o600 });
    return await view.withSession(async (session) => {
      try {
        await refuseRequests(session);
        return await capture(view, pathToFileURL(file).href, size.width);
      } finally {
        // Close the page before the session ends: that also ends `refuseRequests`, and the widget could then go to any
        // address.
        view.close();
        await session.ended;
      }
    });
  } finally {
    view.close();
    await rm(file, { force: true }).catch(() => {});
  }
}

async function capture(view: View, url: string, initialWidth: number): Promise<WidgetCapture | undefined> {
  // A limit is needed here, because `load` also resolves for a page that never finishes, but only after 30 seconds.
  await step("加载页面", LOAD_LIMIT_MS, view.load(url));
  const measured = await step(
    "测量内容尺寸",
    MEASURE_LIMIT_MS,
    view.evaluate<Partial<WidgetCapture> | null>(MEASURE),
  );
  const width = within(1, Math.ceil(Number(measured?.width) || initialWidth));
  const height = within(1, Math.ceil(Number(measured?.height) || INITIAL_HEIGHT));
  await step("截图", CAPTURE_LIMIT_MS, view.resize({ width, height }));
  await delay(RESIZE_SETTLE_MS);
  const png = await step("截图", CAPTURE_LIMIT_MS, view.capture({ x: 0, y: 0, width, height }));
  return png.length > 0 ? { pngBase64: png.toString("base64"), width, height } : undefined;
}

async function step<Result>(label: string, limitMs: number, work: Promise<Result>): Promise<Result> {
  const limit = AbortSignal.timeout(limitMs);
  try {
    return await unlessAborted(limit, work);
  } catch (error) {
    throw limit.aborted ? new Error(`${label}超时（${limitMs / 1_000} 秒）`) : error;
  }
}

function within(least: number, side: number): number {
  return Math.min(Math.max(side, least), MAX_SIDE);
}

/**
 * Inserts the security policy before all of the widget's markup, but after its doctype: if that did not come first, the
 * browser would lay out the page in quirks mode.
 */
function withPolicy(html: string): string {
  const doctype = /^\s*<!doctype[^>]*>/i.exec(html)?.[0] ?? "";
  const policy = `<meta http-equiv="Content-Security-Policy" content="${WIDGET_POLICY}">`;
  // The byte order mark at the beginning says that the file is UTF-8, whatever the document itself claims.
  return `\ufeff${doctype.trimStart()}${policy}${html.slice(doctype.length)}`;
}

interface PausedRequest {
  requestId: string;
  resourceType: string;
  request: { url: string };
}

/**
 * Only allows the widget's own document and files from known CDNs. The security policy alone does not keep the page
 * from navigating to another address.
 */
async function refuseRequests(session: DevToolsSession): Promise<void> {
  let documents = 0;
  session.on<PausedRequest>("Fetch.requestPaused", ({ requestId, resourceType, request }) => {
    const isAllowed =
      resourceType === "Document"
        ? ++documents === 1
        : CDN_ALLOWLIST.includes(URL.parse(request.url)?.origin ?? "");
    if (isAllowed) session.post("Fetch.continueRequest", { requestId });
    // With any other reason, the browser would replace the widget by an error page.
    else session.post("Fetch.failRequest", { requestId, errorReason: "Aborted" });
  });
  await session.send("Fetch.enable", { patterns: [{ urlPattern: "*" }] });
}
