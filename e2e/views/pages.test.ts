/*
 * Drives views through their own methods and checks what they report about addresses, windows,
 * failures, crashes, downloads and pictures. One window and two servers serve all the tests:
 * `site` gives the pages, while the port of `api` is closed to the views. Tests record a signal
 * with `heard` before they act and then poll the recorded array, since news from the browser
 * arrives later. The views share one browser, so a test that kills or restarts it has to leave it
 * working for those that follow.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import type { ServerResponse } from "node:http";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import type { Protocol } from "devtools-protocol";
import { PNG } from "pngjs";
import { afterAll, beforeAll, describe, expect, onTestFinished, test } from "vitest";
import { renderPage } from "../../desktop/views/renderPage.ts";
import type { Download, LoadFailure, View } from "../../desktop/views/View.ts";
import type { Signal } from "../../shared/Signal.ts";
import { TestSite } from "../browser/support/TestSite.ts";
import { freePort } from "../support/freePort.ts";
import { TestWindow } from "./support/TestWindow.ts";

let site: TestSite;
let api: TestSite;
let desk: TestWindow;

beforeAll(async () => {
  [site, api] = await Promise.all([TestSite.start(), TestSite.start()]);
  // Needs the port of `api`, so both servers are up before the window opens.
  desk = await TestWindow.open({ closedPorts: [Number(new URL(api.origin).port)] });
});
afterAll(async () => {
  await desk.close();
  await Promise.all([site.stop(), api.stop()]);
});

/**
 * The array goes on filling after it is returned, so a test can poll it. What was sent before the
 * call is missing: subscribe first, then act.
 */
function heard<Value>(signal: Signal<Value>): Value[] {
  const values: Value[] = [];
  signal.on((value) => values.push(value));
  return values;
}

async function processIds(type: string): Promise<number[]> {
  const { processInfo } =
    await desk.askViews<Protocol.SystemInfo.GetProcessInfoResponse>("SystemInfo.getProcessInfo");
  return processInfo.filter((process) => process.type === type).map(({ id }) => id);
}

test("a view tells its address, title, icon and history as they change", async () => {
  const view = desk.views.createView();
  const icons = heard(view.iconChanged);
  const first = site.page("/first", `<title>报价单</title><link rel="shortcut icon" href="/logo.png">`);
  await view.load(first);
  expect(view).toMatchObject({ url: first, title: "报价单", isLoading: false, canGoBack: false });
  expect(icons).toEqual([`${site.origin}/logo.png`]);

  await view.evaluate(`document.title = "已付款"; history.pushState(null, "", "/first/paid#top")`);
  await expect
    .poll(() => [view.url, view.title, view.canGoBack])
    .toEqual([`${first}/paid#top`, "已付款", true]);
  await view.load(site.page("/untitled", "text"));
  expect(view.title).toBe("");
  // The same page with a fragment is a further step in the history, so going back lands on the
  // address without #end.
  await view.load(`${site.origin}/untitled#end`);
  view.goBack();
  await expect.poll(() => [view.url, view.canGoForward]).toEqual([`${site.origin}/untitled`, true]);
  expect(await view.evaluate("[navigator.userAgent.includes('Headless'), navigator.webdriver]")).toEqual([
    false,
    false,
  ]);
  await expect(view.evaluate("Promise.reject(new Error('no such row'))")).rejects.toThrow(/^no such row$/);
  view.close();
});

describe("a load that fails", () => {
  // The addresses are functions because this table is built before beforeAll has started the site.
  test.each([
    ["ERR_CONNECTION_REFUSED", async () => `http://127.0.0.1:${await freePort()}/`],
    ["ERR_TOO_MANY_REDIRECTS", async () => `${site.origin}/loop`],
    ["ERR_TIMED_OUT", async () => `${site.origin}/silent`],
  ])("with %s says so under the address that was wanted, and the view goes on", async (name, address) => {
    const url = await address();
    const view = desk.views.createView();
    const failures = heard<LoadFailure>(view.loadFailed);
    await view.load(`${site.origin}/red`);
    // The silent page would use up the default time limit, so it gets 300 ms.
    await expect(view.load(url, name === "ERR_TIMED_OUT" ? 300 : undefined)).rejects.toMatchObject({
      code: name,
    });
    expect(failures).toMatchObject([{ name, url }]);
    expect(view).toMatchObject({ url, title: "", isLoading: false });
    await view.load(`${site.origin}/blue`);
    expect([view.title, failures.length]).toEqual(["blue", 1]);
    view.close();
  });

  test("because it is stopped is no failure, and a reload asks again", async () => {
    const view = desk.views.createView();
    const failures = heard(view.loadFailed);
    // Never answers, so the load is still under way when it is stopped.
    const url = site.serve("/slow", () => {});
    const loading = view.load(url);
    await expect.poll(() => site.timesAsked("/slow")).toBe(1);
    expect(view.isLoading).toBe(true);
    view.stop();
    await expect(loading).rejects.toMatchObject({ code: "ERR_ABORTED" });
    await expect.poll(() => view.isLoading).toBe(false);
    site.page("/slow", "<title>at last</title>");
    view.reload();
    await expect.poll(() => view.title).toBe("at last");
    expect(failures).toEqual([]);
    view.close();
  });
});

test.each(["renderer", "browser"])(
  "after its %s was killed a view says so, and a reload brings it back",
  async (type) => {
    const view = await desk.show(`${site.origin}/green`);
    const crashes = heard(view.crashed);
    // A script still waiting must fail with its process instead of hanging. The catch is attached
    // at once, as the rejection comes while the test awaits other things.
    const waiting = view.evaluate("new Promise(() => {})").catch(() => "failed");
    for (const id of await processIds(type)) process.kill(id, "SIGKILL");
    await expect.poll(() => crashes).toEqual(["killed"]);
    expect(await waiting).toBe("failed");
    expect(view.url).toBe(`${site.origin}/green`);
    view.reload();
    await expect.poll(() => view.title).toBe("green");
    await view.load(`${site.origin}/blue`);
    await expect.poll(() => desk.colourOnStage()).toBe("blue");
  },
);

test.each([
  ["a link with a blank target", `href="/wanted?blank" target="_blank"`, "/wanted?blank", {}],
  ["window.open", `onclick="window.open('/wanted?open')"`, "/wanted?open", {}],
  [
    "a middle click",
    `href="/wanted?middle" onauxclick="event.stopPropagation()"`,
    "/wanted?middle",
    { button: "middle" },
  ],
] as const)(
  "%s hands its address on, asks no server, and its page lives on",
  async (_, attributes, path, click) => {
    const view = await desk.show(site.clickable("/opener", attributes));
    const wanted = heard(view.windowRequested);
    await desk.click(view, "a", click);
    await expect.poll(() => wanted).toEqual([{ url: site.origin + path, byHand: true }]);
    const targets = async () =>
      (await desk.askViews<Protocol.Target.GetTargetsResponse>("Target.getTargets")).targetInfos;
    // The count covers the whole browser, so a page left open by a test before would raise it too.
    await expect.poll(async () => (await targets()).filter(({ type }) => type === "page").length).toBe(1);
    expect(await view.evaluate("document.title")).toBe("opener");
    expect(site.timesAsked(path)).toBe(0);
  },
);

test.runIf(process.platform === "linux")(
  "what macOS brings to the program's browsers opens once in the user's own, and nothing else does",
  async () => {
    const { platform } = process;
    const { PATH } = process.env;
    // Registered before anything is altered, so the platform and PATH come back even if the test
    // fails midway.
    onTestFinished(() => {
      Object.defineProperty(process, "platform", { value: platform });
      process.env.PATH = PATH;
    });
    const calls = join(desk.folder, "calls");
    // A command named open that adds a line with its arguments to the file `calls` whenever it is
    // run. Its folder comes first in PATH, so it is found before any other of that name.
    writeFileSync(join(desk.folder, "open"), `#!/bin/sh\necho "$*" >> '${calls}'\n`, { mode: 0o755 });
    process.env.PATH = `${desk.folder}:${PATH}`;
    const view = await desk.show(site.page("/form", `<form action="/sent"><button>Send</button></form>`));
    Object.defineProperty(process, "platform", { value: "darwin" });

    const wanted = heard(view.windowRequested);
    // A click with Control asks for a new window, which has to arrive at the view's signal and add
    // no line to `calls`. The form has no fields, hence the bare question mark at the end of the
    // address.
    await desk.page.keyboard.down("Control");
    await desk.click(view, "button");
    await desk.page.keyboard.up("Control");
    await expect.poll(() => wanted).toEqual([{ url: `${site.origin}/sent?`, byHand: true }]);
    await desk.askViews("Target.createTarget", { url: `${site.origin}/green?outside` });

    const link = `${site.origin}/silent?from=mail`;
    await desk.bring(link, "views");
    await desk.bring(link, "window");
    await desk.bring("chrome://version/", "window");
    await desk.bring("file:///offer.html", "window");
    await desk.bring("chrome://newtab/", "window");
    // After the program's name.
    const opened = () => [...(readFileSync(calls, "utf8").match(/(?<=\.sh).*$/gm) ?? [])].toSorted();
    await expect.poll(opened).toEqual(["", " --args file:///offer.html", ` --args ${link}`]);
    await expect.poll(() => desk.page.context().pages().length).toBe(1);
  },
);

test("a page whose script never ends is ended when it is left, and the view goes on", async () => {
  const view = desk.views.createView();
  await view.load(`${site.origin}/red`);
  // The timer lets evaluate return before the loop begins. The beacon is handed to the browser, so
  // it leaves although the script never yields, and its arrival shows that the page is stuck.
  await view.evaluate(`setTimeout(() => { navigator.sendBeacon("/say?text=looping"); for (;;); })`);
  await expect.poll(() => site.said).toContain("looping");
  const crashes = heard(view.crashed);
  await expect(view.load(`${site.origin}/blue`)).rejects.toMatchObject({ code: "ERR_ABORTED" });
  await expect.poll(() => crashes).toEqual(["unresponsive"]);
  // The aborted load has left the wanted address in view.url, so this asks for blue again.
  await view.load(view.url);
  expect(view.title).toBe("blue");
  view.close();
});

test("a page can't take its view to an address of another kind", async () => {
  const view = await desk.show(`${site.origin}/red`);
  await view.evaluate(
    `location = URL.createObjectURL(new Blob(["<title>blob</title>"], { type: "text/html" }))`,
  );
  // Makes a round trip to the server, which gives the refused navigation time to show itself.
  await view.evaluate(`fetch("/say?text=still")`);
  expect([view.url, await view.evaluate("document.title")]).toEqual([`${site.origin}/red`, "red"]);
  await expect(view.load("file:///etc/hostname")).rejects.toMatchObject({
    code: "ERR_DISALLOWED_URL_SCHEME",
  });
});

test.each([false, true])(
  "no page, frame or worker reaches a closed port (isolated: %s)",
  async (isolated) => {
    const view = desk.views.createView({ isolated });
    // One script for both kinds of worker: the message brings the address and a port to answer on,
    // and the answer is whether the fetch got through.
    site.serve("/worker.js", (response) =>
      response
        .writeHead(200, { "Content-Type": "text/javascript" })
        .end(
          `onmessage = ({ data, ports }) => fetch(data, { mode: "no-cors" }).then(() => true, () => false).then((reached) => ports[0].postMessage(reached))`,
        ),
    );
    // Gives three answers in order: from the page, a worker and a service worker. In no-cors mode
    // a fetch succeeds even if the server's headers forbid reading the reply, so false means that
    // none came.
    const reaches = (url: string) =>
      view.evaluate(`(async (url) => {
      const ask = (worker) => new Promise((resolve) => {
        const { port1, port2 } = new MessageChannel();
        port1.onmessage = ({ data }) => resolve(data);
        worker.postMessage(url, [port2]);
      });
      await navigator.serviceWorker.register("/worker.js");
      return [
        await fetch(url, { mode: "no-cors" }).then(() => true, () => false),
        await ask(new Worker("/worker.js")),
        await ask((await navigator.serviceWorker.ready).active),
      ];
    })(${JSON.stringify(url)})`);
    const apiPort = new URL(api.origin).port;
    await view.load(`${site.origin}/red`);
    // Shows first that all three ways work, and that a closed port named in the query doesn't
    // count.
    expect(await reaches(`${site.origin}/blue?next=host:${apiPort}/`)).toEqual([true, true, true]);
    const detour = site.serve("/detour", (response) =>
      response.writeHead(302, { Location: api.origin }).end(),
    );
    const closed = [`http://2130706433:${apiPort}`, `http://r1.localhost:${apiPort}/`, detour];
    for (const url of closed) expect(await reaches(url), url).toEqual([false, false, false]);
    expect(
      await view.evaluate("Object.getOwnPropertyNames(window).filter((name) => /tavo/i.test(name))"),
    ).toEqual([]);
    // A service worker's registration outlives its page, so it is taken back here.
    await view.evaluate("navigator.serviceWorker.ready.then((worker) => worker.unregister())");
    await expect(view.load(`http://127.0.0.1:${apiPort}/`)).rejects.toMatchObject({
      code: "ERR_BLOCKED_BY_CLIENT",
    });
    expect(api.requests).toEqual([]);
    view.close();
  },
);

describe("a download", () => {
  // Promises 10,000 bytes, so a test that sends 5000 has an unfinished download. The name is
  // percent-encoded UTF-8, as a header can't carry these characters plainly.
  const attachment = (response: ServerResponse) =>
    response.writeHead(200, {
      "Content-Disposition": `attachment; filename*=UTF-8''${encodeURIComponent("报价.csv")}`,
      "Content-Length": 10_000,
    });

  async function start(attributes: string): Promise<{ view: View; download: Download }> {
    const view = await desk.show(site.clickable("/files", attributes));
    // A link with a blank target asks for a window and gets a new view here. Its load turns into a
    // download and may reject, so the error is dropped.
    view.windowRequested.on(({ url }) =>
      desk.views
        .createView()
        .load(url)
        .catch(() => {}),
    );
    // The handler is in place before the click, or the download could start unheard.
    const started = new Promise<Download>((resolve) => desk.views.handleDownloads(resolve));
    await desk.click(view, "a");
    return { view, download: await started };
  }
  const staged = () => readdirSync(join(desk.folder, "downloads"));

  test.each(["", `target="_blank"`])(
    "from a link %s belongs to the view with the link, and is saved",
    async (target) => {
      site.serve("/whole", (response) => attachment(response).end("x".repeat(10_000)));
      const { view, download } = await start(`href="/whole" ${target}`);
      expect(download).toMatchObject({ viewId: view.id, fileName: "报价.csv" });
      expect(download.emptyViewId !== undefined).toBe(target !== "");
      const path = join(desk.folder, "saved.csv");
      expect(await download.saveAs(path)).toBe("completed");
      expect([readFileSync(path).length, download.receivedBytes, staged()]).toEqual([10_000, 10_000, []]);
      expect(view.url).toBe(`${site.origin}/files`);
    },
  );

  test.each(["cancelled", "interrupted"])("that is %s leaves no file", async (end) => {
    const responses: ServerResponse[] = [];
    site.serve("/half", (response) => {
      // push returns the new length, so the first request gets half the file and a repeated one a
      // 404; the browser can't complete the download by asking again.
      if (responses.push(response) > 1) response.writeHead(404).end();
      else attachment(response).write("x".repeat(5000));
    });
    const { download } = await start(`href="/half"`);
    const path = join(desk.folder, "never.csv");
    const saving = download.saveAs(path);
    if (end === "cancelled") download.cancel();
    else responses[0]?.destroy();
    expect(await saving).toBe(end);
    await expect.poll(staged).toEqual([]);
    expect(existsSync(path)).toBe(false);
  });
});

test("a page from a file is captured at its whole size, and reads no other file", async () => {
  const file = join(desk.folder, "图表 [1].html");
  writeFileSync(join(desk.folder, "secret.js"), "window.secret = true");
  writeFileSync(
    file,
    `<script src="secret.js"></script><body style="margin:0;height:3000px;background:linear-gradient(red 2900px, blue 2900px)">`,
  );
  const view = desk.views.createView({ isolated: true, file, size: { width: 400, height: 300 } });
  await view.load(pathToFileURL(file).href);
  expect(await view.evaluate("[innerWidth, innerHeight, window.secret ?? null]")).toEqual([400, 300, null]);
  const { width, height, data } = PNG.sync.read(await view.capture({ x: 0, y: 0, width: 300, height: 3000 }));
  // The last four bytes are the lowest right pixel. Without its alpha it is 0, 0, 255, the blue
  // that begins at row 2900, far below the view's 300 rows.
  expect([width, height, ...data.subarray(-4, -1)]).toEqual([300, 3000, 0, 0, 255]);
  await view.resize({ width: 2400, height: 3000 });
  expect(PNG.sync.read(await view.capture())).toMatchObject({ width: 2400, height: 3000 });
  expect(String((await view.printToPdf()).subarray(0, 4))).toBe("%PDF");
  view.close();
});

test("a page that nobody looks at gives its picture at the greatest zoom", async () => {
  const view = desk.views.createView();
  await view.load(`${site.origin}/red`);
  view.setZoom(5);
  // The browser lays out the page's window anew some frames later.
  await view.evaluate(
    "(async () => { for (let n = 0; n < 60; n++) await new Promise(requestAnimationFrame) })()",
  );
  // Zoom enlarges what the page shows but not the picture, which stays at 1280x800.
  expect(PNG.sync.read(await view.capture())).toMatchObject({ width: 1280, height: 800 });
  view.close();
});

test("a login lasts over a restart, and a rendered page has what its scripts fetch but no login", async () => {
  const view = desk.views.createView();
  await view.load(`${site.origin}/red`);
  // max-age makes the cookie last; without it, it would belong to the session that the restart
  // ends.
  await view.evaluate("document.cookie = 'login=wang; max-age=9999'");
  await desk.restartViews();
  const again = desk.views.createView();
  await again.load(`${site.origin}/red`);
  expect(await again.evaluate("document.cookie")).toBe("login=wang");

  // Answers 900 ms after a request that itself goes out after the load event: rendering has to
  // wait for it, and get past the alert.
  site.serve("/prices", (response) => setTimeout(() => response.end("USD 4.20"), 900));
  const shop = site.page(
    "/shop",
    `<body onload="alert('hello'); fetch('/prices').then((r) => r.text()).then((text) => { document.body.textContent = text + '|' + document.cookie + '|' })">`,
  );
  // The page writes price, bar, cookies, bar, so two bars side by side mean that no cookie was
  // there.
  expect(await renderPage(desk.views, shop, 30_000)).toContain("USD 4.20||");
  await expect(renderPage(desk.views, `${site.origin}/silent`, 500)).rejects.toThrow("ERR_TIMED_OUT");
});
