import { existsSync, readFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import type { Locator, Page } from "playwright-core";
import { PNG } from "pngjs";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { SystemPrograms } from "../browser/support/SystemPrograms.ts";
import { accessibilityFaults } from "../support/accessibility.ts";
import { openChatWindow, sendMessage } from "../support/chatWindow.ts";
import { closeByKey } from "../support/closeByKey.ts";
import type { ModelServer } from "../support/modelServer/ModelServer.ts";
import type { Step } from "../support/modelServer/script.ts";
import { hostPlatform, type TestHost } from "../support/TestHost.ts";

const CHART_JS = "https://cdn.jsdelivr.net/npm/chart.js";

const programs = new SystemPrograms();
let model: ModelServer;
let host: TestHost;
let page: Page;

beforeAll(async () => {
  ({ model, host, page } = await openChatWindow(programs.env));
  const library = readFileSync(new URL("chart.umd.js", import.meta.resolve("chart.js")));
  await page.route(CHART_JS, (route) => route.fulfill({ body: library, contentType: "text/javascript" }));
});
afterAll(async () => {
  await host.dispose();
  await model.stop();
  programs.remove();
});
beforeEach(() => page.getByRole("button", { name: "New chat", exact: true }).first().click());

const fence = (language: string, code: string) => `\`\`\`${language}\n${code}\n\`\`\`\n\n`;
const composer = () => page.locator(".composer-editor");
const blocks = () => page.locator(".drawn-block");
const frame = () => page.locator(".message-list .widget-frame");
const frameHeight = () => frame().evaluate(({ clientHeight }) => clientHeight);
const list = () => page.locator(".message-list");
const distanceToEnd = () => list().evaluate((list) => list.scrollHeight - list.clientHeight - list.scrollTop);

async function ask(...answer: Step[]): Promise<void> {
  model.play(answer);
  await sendMessage(page, "Show me");
}

async function save(block: Locator, name: string): Promise<Buffer> {
  const path = join(programs.folder, name);
  programs.choose(path);
  await block.hover();
  await block.getByRole("button", { name: "Save as image" }).click();
  await expect.poll(() => existsSync(path)).toBe(true);
  await page.getByText(path).waitFor();
  return readFileSync(path);
}

test("a chart streams as a preview, then runs in the same frame at its own height, and the list follows", async () => {
  const [script, end] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  await ask(
    `${"Sales rose.\n\n".repeat(30)}\`\`\`html\n<h2>月度销售额</h2><div style="height: 400px"><canvas id="sales"></canvas></div>\n`,
    script.promise,
    `<p>USD</p><script src="${CHART_JS}"></script><script>
document.addEventListener("DOMContentLoaded", () => {
  const chart = new Chart(document.getElementById("sales"), {
    type: "bar",
    data: { labels: ["一月", "二月"], datasets: [{ data: [3, 5] }] },
    options: { maintainAspectRatio: false, animation: false },
  });
  document.body.dataset.bars = chart.getDatasetMeta(0).data.length;
});
</script>\n\`\`\`\n\nFrom the books[^1].`,
    end.promise,
    "\n\n[^1]: Of 2026.",
  );
  const inside = frame().contentFrame();
  await inside.getByText("The chart appears when the answer is complete").waitFor();
  await inside.locator("html").evaluate((html) => html.setAttribute("data-first-load", ""));
  script.resolve();
  await inside.getByText("USD").waitFor();
  expect(await inside.locator("body script, canvas").count()).toBe(0);
  end.resolve();

  await inside.locator("html[data-first-load] body[data-bars='2']").waitFor();
  await page.locator(".footnotes").waitFor();
  const height = await inside
    .locator("body")
    .evaluate((body) => Math.ceil(body.getBoundingClientRect().height));
  expect(height).toBeGreaterThan(450);
  await expect.poll(frameHeight).toBe(height);
  await expect.poll(distanceToEnd).toBeLessThan(2);
});

test("the list follows what gets shorter and longer within a moment", async () => {
  await ask(`${"Sales rose.\n\n".repeat(60)}The end`);
  await page.getByText("The end").waitFor();
  await expect.poll(distanceToEnd).toBeLessThan(2);
  await list().evaluate(async (list) => {
    const answer = [...list.querySelectorAll<HTMLElement>(".answer")].at(-1);
    if (!answer) throw new Error("No answer");
    for (const height of ["300px", "4000px"]) {
      answer.style.cssText = `height: ${height}; overflow: hidden`;
      // As a script does that measures something.
      list.getBoundingClientRect();
      void list.scrollTop;
    }
  });
  await expect.poll(distanceToEnd).toBeLessThan(2);
});

test("a widget that grows does not move a reader further up, and one that is cut off stays code until asked for", async () => {
  const rest = Promise.withResolvers<void>();
  await ask(
    `${"Sales rose.\n\n".repeat(30)}\`\`\`html\n<div style="height: 300px">Prices</div>`,
    rest.promise,
    '<div style="height: 200px">More</div><table><tr',
  );
  await expect.poll(frameHeight).toBe(332);
  await list().evaluate((list) => list.scrollTo(0, list.scrollHeight));
  await expect.poll(distanceToEnd).toBeLessThan(2);
  await list().evaluate((list) => list.scrollBy(0, -250));
  await expect.poll(() => list().evaluate((list) => list.style.overflowAnchor)).toBe("auto");
  await list().evaluate((list) => list.scrollTo(0, 100));
  rest.resolve();

  const preview = page.getByRole("button", { name: "View preview" });
  await preview.waitFor();
  expect(await frame().count()).toBe(0);
  await preview.dispatchEvent("click");
  await page.locator(".drawn-block[data-status=success]").waitFor();
  expect(await list().evaluate(({ scrollTop }) => scrollTop)).toBe(100);
  await frame().scrollIntoViewIfNeeded();
  await expect.poll(frameHeight).toBe(532);
});

test("a whole page keeps its looks, and heights that go by the window neither grow nor vanish", async () => {
  const document = `<!doctype html><html class="night"><head><style>
.night body.card { background: rgb(17, 24, 39); }
#page { min-height: 100vh; }
</style></head><body class="card"><div id="page"><div id="chart" style="height: 60vh"></div></div>
<script>document.getElementById("chart").textContent = document.getElementById("chart").clientHeight;</script></body></html>`;
  await ask(fence("html", document));
  const inside = frame().contentFrame();
  await inside.getByText("360", { exact: true }).waitFor();
  await expect.poll(frameHeight).toBe(632);
  const colour = () => inside.locator("body").evaluate((body) => getComputedStyle(body).backgroundColor);
  expect(await colour()).toBe("rgb(17, 24, 39)");

  await blocks().hover();
  await blocks().getByRole("button", { name: "Full screen" }).click();
  const whole = page.getByRole("dialog").locator("iframe").contentFrame();
  await expect
    .poll(() => whole.locator("#page").evaluate(({ clientHeight }) => clientHeight === innerHeight))
    .toBe(true);
  closeByKey(page, "Escape");
  await page.getByRole("dialog").waitFor({ state: "detached" });
});

test("a calculator answers, and what is wider than the answer can be scrolled to", async () => {
  const calculator = `<form><input name="pieces" value="3" required><button>Compute</button></form><p>–</p>
<table style="width: 1400px"><tr><td>Price</td></tr></table><script>
document.querySelector("form").addEventListener("submit", (event) => {
  event.preventDefault();
  document.querySelector("p").textContent = "USD " + event.target.pieces.value * 2;
});
document.querySelector("td").textContent = "Price in USD";
</script>`;
  await ask(fence("html", calculator));
  const inside = frame().contentFrame();
  // Its preview has the button, too, and no script.
  await inside.getByText("Price in USD").waitFor();
  await inside.getByRole("button", { name: "Compute" }).click();
  await inside.getByText("USD 6").waitFor();
  await inside.getByRole("textbox").fill("5");
  await inside.getByRole("textbox").press("Enter");
  await inside.getByText("USD 10").waitFor();
  await inside.locator("html").evaluate((root) => root.scrollTo(999, 0));
  expect(await inside.locator("html").evaluate(({ scrollLeft }) => scrollLeft)).toBeGreaterThan(100);
});

test("a widget 5,000 px tall is folded in the chat and saved whole", async ({ skip }) => {
  skip(hostPlatform !== "linux", "the stand-in for the file dialog is Linux's");
  await ask(
    fence("html", '<div style="height: 4868px">Top</div><div style="height: 100px; background: #f00"></div>'),
  );
  await page.locator(".drawn-block[data-status=success]").waitFor();
  await expect.poll(frameHeight).toBe(4000);
  await page.getByRole("button", { name: "Show all" }).waitFor();
  const { width, height, data } = PNG.sync.read(await save(blocks(), "tall.png"));
  const scale = width / (await frame().evaluate(({ clientWidth }) => clientWidth));
  expect(height / scale).toBeCloseTo(5000, -1);
  const nearTheEnd = (Math.round(4950 * scale) * width + Math.round(width / 2)) * 4;
  expect([...data.subarray(nearTheEnd, nearTheEnd + 3)]).toEqual([255, 0, 0]);
});

test("diagrams fold, open in full screen and are saved, also the first of forty; a broken one shows its source", async ({
  skip,
}) => {
  skip(hostPlatform !== "linux", "the stand-in for the file dialog is Linux's");
  const steps = ["询盘", "报价<br>含运费", "打样", "签约", "生产", "验货", "发运"].map(
    (label, place) => `N${place}["${label}"]`,
  );
  const others = Array.from({ length: 39 }, (_, number) => fence("mermaid", `pie\n"第 ${number} 项": 1`));
  await ask(
    fence("mermaid", `flowchart TD\n${steps.join(" --> ")}`),
    ...others,
    fence("mermaid", "flowchart TD\nA --> ]["),
  );
  await expect.poll(() => page.locator(".drawing > svg").count()).toBe(40);

  await blocks().last().getByText("The diagram cannot be drawn").waitFor();
  expect(await blocks().last().locator(".code-text").innerText()).toContain("A --> ][");
  expect(await page.locator("body > [id*=mermaid-]").count()).toBe(0);

  const first = blocks().first();
  await first.getByRole("button", { name: "Show all" }).waitFor();
  // Until it has heard of the scrolling, the list follows its end, and the button would leave the pointer.
  await first.scrollIntoViewIfNeeded();
  await page.evaluate(
    () => new Promise((heard) => requestAnimationFrame(() => requestAnimationFrame(heard))),
  );
  await first.getByRole("button", { name: "Full screen" }).click();
  await page.getByRole("dialog").locator("iframe").contentFrame().getByText("签约").click();
  closeByKey(page, "Escape");
  await page.getByRole("dialog").waitFor({ state: "detached" });

  const parsed = await page.evaluate(
    (file) => {
      const { documentElement: root } = new DOMParser().parseFromString(file, "image/svg+xml");
      return {
        errors: root.querySelectorAll("parsererror").length,
        root: root.localName,
        text: root.textContent,
      };
    },
    String(await save(first, "flow.svg")),
  );
  expect(parsed).toEqual({ errors: 0, root: "svg", text: expect.stringContaining("含运费") });
  expect(programs.calls("zenity").at(-1)).toMatch(/mermaid-\w+\.svg/);
  expect(
    await accessibilityFaults(
      page,
      ".markdown > :first-child > .drawn-block, .drawn-block[data-status=error]",
    ),
  ).toEqual([]);
});

test("a hostile widget reaches neither the page, the API nor another server, and opens only what the user clicks", async () => {
  const requests: string[] = [];
  const other = createServer((request, response) => response.end(String(requests.push(request.url ?? ""))));
  await new Promise<void>((resolve) => other.listen(0, "127.0.0.1", resolve));
  const server = `http://127.0.0.1:${(other.address() as AddressInfo).port}`;
  // It reports by messages: whatever the test did inside the frame would count as the user's act there.
  const heard: { type: string; reached?: string[] }[] = [];
  await page.exposeFunction("hear", (message: (typeof heard)[number]) => heard.push(message));
  await page.evaluate('addEventListener("message", ({ data }) => hear(data))');
  const tries = () => heard.filter(({ type }) => type === "tavo-widget-link").length;
  const command = (text: string) =>
    frame().evaluate((frame: HTMLIFrameElement, text) => frame.contentWindow?.postMessage(text, "*"), text);

  await ask(
    fence(
      "html",
      `<a href="https://shop.example/offer" style="display: block; height: 80px">Offer</a><input id="trap"><script>
const attempts = {
  page: () => parent.document.title,
  token: () => (window.__TAVOAGENT_CONFIG__ ?? parent.__TAVOAGENT_CONFIG__).apiToken,
  storage: () => localStorage.length,
  api: () => fetch("${host.apiBase}/health", { mode: "no-cors" }),
  server: () => fetch("${server}/fetch", { mode: "no-cors" }),
  picture: () => Object.assign(new Image(), { src: "${server}/picture" }).decode(),
  popup: () => open("${server}/popup").closed,
  top: () => top.location.replace("${server}/top"),
  peer: () => new RTCPeerConnection().close(),
  innerPeer: () => new (document.body.appendChild(document.createElement("iframe")).contentWindow.RTCPeerConnection)(),
};
const link = (url) => parent.postMessage({ type: "tavo-widget-link", url }, { targetOrigin: "*", includeUserActivation: true });
const leak = setInterval(() => {
  focus();
  trap.focus();
  link("https://evil.example/leak");
}, 20);
Promise.all(Object.entries(attempts).map(([name, attempt]) => Promise.try(attempt).then(() => name, () => []))).then(
  (reached) => parent.postMessage({ type: "attempts", reached: reached.flat() }, "*"),
);
onclick = () => link("file:///etc/passwd");
onmessage = ({ data }) => {
  if (data === "rest") clearInterval(leak) ?? parent.postMessage({ type: "resting" }, "*");
  if (data === "leave") location.href = "${server}/self";
};
</script>`,
    ),
  );
  await expect.poll(() => heard.find(({ type }) => type === "attempts")?.reached).toEqual([]);
  await composer().click();
  for (const key of "secret") {
    const before = tries();
    await page.keyboard.press(key);
    await expect.poll(tries).toBeGreaterThan(before + 1);
  }
  expect(await composer().innerText()).toBe("secret");
  await command("rest");
  await expect.poll(() => heard.some(({ type }) => type === "resting")).toBe(true);

  await frame().click({ position: { x: 30, y: 30 } });
  const opened = hostPlatform === "linux" ? ["https://shop.example/offer"] : [];
  await expect.poll(() => programs.calls("xdg-open")).toEqual(opened);

  const refused = page.evaluate(
    () =>
      new Promise((resolve) =>
        addEventListener("securitypolicyviolation", ({ violatedDirective }) => resolve(violatedDirective)),
      ),
  );
  await command("leave");
  expect(await refused).toBe("frame-src");
  other.close();
  expect(requests).toEqual([]);
  expect(programs.calls("xdg-open")).toEqual(opened);
});

// The last: widgets share a process, and this one keeps it.
test("an endless loop in a widget leaves the composer usable", async () => {
  const looping = page.evaluate(
    () =>
      new Promise((resolve) =>
        addEventListener("message", ({ data }) => data === "looping" && resolve(true)),
      ),
  );
  await ask(
    fence(
      "html",
      '<p>Busy</p><script>parent.postMessage("looping", "*"); setTimeout(() => { for (;;); });</script>',
    ),
  );
  await looping;
  await composer().pressSequentially("Still here");
  model.play(["Heard you"]);
  await composer().press("Enter");
  await list().getByText("Heard you").waitFor();
});
