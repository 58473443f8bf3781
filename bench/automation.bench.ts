// Measures the agent's actions in a web page, beside bare scripts there, and what the browser tool costs a run that
// never uses it.
import { BrowserAgent } from "../e2e/browser/support/BrowserAgent.ts";
import { TestSite } from "../e2e/browser/support/TestSite.ts";
import { livePages } from "../e2e/browser/support/viewBrowser.ts";
import { ChatClient } from "../e2e/support/ChatClient.ts";
import { ModelServer } from "../e2e/support/modelServer/ModelServer.ts";
import { TestHost } from "../e2e/support/TestHost.ts";
import { compare, median } from "./support/compare.ts";

const FIELDS = 20;
const CONTROLS = 6_000;
const TURNS = 15;

const [site, model, host, plainHost] = await Promise.all([
  TestSite.start(),
  ModelServer.start(),
  TestHost.start({ window: "headless", env: { TAVOAGENT_AGENT_BROWSER: "" } }),
  TestHost.start({ window: "headless" }),
]);
const fields = Array.from({ length: FIELDS }, (_, index) => `<input id="f${index}">`).join("");
const controls = '<button style="width: 60px">Buy</button>'.repeat(CONTROLS);
const formUrl = site.page("/form", `<title>Form</title>${fields}`);
const listUrl = site.page("/list", `<title>List</title>${controls}`);

/** Connects to an open page's DevTools port. Returns a function that runs a script there without the host. */
async function openPage(url: string) {
  const page = (await livePages(host)).find((each) => each.url === url) as { webSocketDebuggerUrl?: string };
  const socket = new WebSocket(page.webSocketDebuggerUrl ?? "");
  await new Promise((resolve) => socket.addEventListener("open", resolve));
  let id = 0;
  return (expression: string) => {
    const params = { expression, userGesture: true, awaitPromise: true, returnByValue: true };
    socket.send(JSON.stringify({ id: ++id, method: "Runtime.evaluate", params }));
    return new Promise((resolve) => socket.addEventListener("message", resolve, { once: true }));
  };
}

async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

/** Milliseconds from sending a message until the model gets the request. */
async function firstRequest(on: TestHost): Promise<number> {
  const times: number[] = [];
  while (times.length < TURNS) {
    const start = performance.now();
    model.otherwise = () => {
      times.push(performance.now() - start);
      return ["Hello"];
    };
    await (await new ChatClient(on, model).say("Hello")).end();
  }
  return median(times);
}

try {
  const agent = await BrowserAgent.start(new ChatClient(host, model), model);
  await agent.act({ action: "open", url: formUrl });
  const inForm = await openPage(formUrl);
  const fills = Array.from({ length: FIELDS }, (_, index) => ({
    action: "fill",
    selector: `#f${index}`,
    text: "SKF 6204",
  }));
  await compare({
    name: `milliseconds for a batch of ${FIELDS} fills, beside ${FIELDS} bare scripts`,
    atMost: 4,
    product: () => agent.time({ actions: fills }),
    baseline: () =>
      timeOf(async () => {
        for (const { selector } of fills) await inForm(`document.querySelector("${selector}").value`);
      }),
  });

  await agent.act({ action: "open", url: listUrl });
  const inList = await openPage(listUrl);
  const isVisible = `({ width, height }, { display, visibility }) =>
    display !== "none" && visibility !== "hidden" && width > 0 && height > 0`;
  await compare({
    name: `milliseconds for a snapshot of ${CONTROLS} controls, beside asking each whether it is visible`,
    atMost: 1,
    product: () => agent.time({ action: "snapshot" }),
    baseline: () =>
      timeOf(() =>
        inList(`{
          const isVisible = ${isVisible};
          [...document.querySelectorAll("button")].filter((each) =>
            isVisible(each.getBoundingClientRect(), getComputedStyle(each))).length;
        }`),
      ),
  });
  await agent.finish();

  await compare({
    name: "milliseconds to the first request of a run that never browses, beside one without the tool",
    atMost: 1.2,
    product: () => firstRequest(host),
    baseline: () => firstRequest(plainHost),
  });
} finally {
  await Promise.all([host.dispose(), plainHost.dispose(), site.stop(), model.stop()]);
}
process.exit();
