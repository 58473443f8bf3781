// Measures what the account costs: the program's start while the account's services hang, the balance check before a
// run on a hosted model, and the usage dashboard with long records.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Locator } from "playwright-core";
import { signIn } from "../e2e/support/cloud/signIn.ts";
import { TestCloud } from "../e2e/support/cloud/TestCloud.ts";
import { someCalls } from "../e2e/support/cloud/tokenService.ts";
import { answeredBy, connectModel } from "../e2e/support/connectModel.ts";
import { ModelServer } from "../e2e/support/modelServer/ModelServer.ts";
import { reload, TestHost } from "../e2e/support/TestHost.ts";
import { packUsage } from "../frontend/account/usage/storedUsage.ts";
import { datesUpTo } from "../frontend/account/usage/usageFigures.ts";
import { aggregateConversationTotals } from "../frontend/account/usage/usageRecords.ts";
import { compare, median } from "./support/compare.ts";
import { timedStarts } from "./support/timedStarts.ts";

const model = await ModelServer.start();
const cloud = await TestCloud.start(model);
const wallet = cloud.state.addWallet();
const host = await TestHost.start({ window: "headless", env: { ...answeredBy(model), ...cloud.env } });
const page = await host.page();

const press = (name: string) => page.getByRole("button", { name, exact: true }).last().click();
const entry = (name: string) => page.getByRole("navigation").getByRole("button", { name }).first();

/** Milliseconds from a click until an element that matches the selector is painted. */
function timeClick(control: Locator, selector: string): Promise<number> {
  return control.evaluate(async (element: HTMLElement, selector) => {
    const start = performance.now();
    element.click();
    while (!document.querySelector(selector)) await new Promise((resolve) => setTimeout(resolve));
    await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
    return performance.now() - start;
  }, selector);
}

let answers = 0;

/** Milliseconds from the Enter key until the answer's first word is in the page. */
async function firstDelta(text: string): Promise<number> {
  const word = `Answer${++answers}.`;
  model.play([word]);
  await page.locator(".composer-editor").fill(text);
  const stopwatch = await page.evaluateHandle((word) => {
    let start = 0;
    addEventListener("keydown", () => (start = performance.now()), { once: true, capture: true });
    const time = new Promise<number>((resolve) => {
      new MutationObserver((_, observer) => {
        if (!document.querySelector(".message-list")?.textContent.includes(word)) return;
        observer.disconnect();
        resolve(performance.now() - start);
      }).observe(document.body, { subtree: true, childList: true, characterData: true });
    });
    return { time };
  }, word);
  await page.keyboard.press("Enter");
  const time = await stopwatch.evaluate(({ time }) => time);
  await page.getByRole("img", { name: "Conversation in progress" }).waitFor({ state: "detached" });
  return time;
}

async function compareRuns(): Promise<void> {
  const inConversation = (title: string) => async () => {
    await entry(title).click();
    await page.locator(".message-list").getByText(title).waitFor();
    return firstDelta("Go on");
  };
  await connectModel(page);
  for (const [title, chosen] of [
    ["On the hosted key", "hosted-smart"],
    ["On my own key", "DeepSeek"],
  ] as const) {
    await press("New chat");
    await firstDelta(title);
    await page
      .getByRole("button", { name: /hosted-(fast|smart)/ })
      .last()
      .click();
    await page.getByRole("dialog").getByText(chosen).last().click();
  }
  const gates = cloud.token.requests.length;
  const rounds = 15;
  await compare({
    name: "first delta of a hosted run, beside one on the user's own key (ms)",
    atMostMore: 25,
    rounds,
    product: inConversation("On the hosted key"),
    baseline: inConversation("On my own key"),
  });
  if (cloud.token.requests.length - gates !== rounds + 1)
    throw new Error("The runs did not take the expected keys");
}

async function compareScrolling(): Promise<void> {
  const scrollStep = (lines: number) => async () => {
    wallet.calls = someCalls(lines, wallet.models);
    await page
      .getByRole("region", { name: "Tavo model service" })
      .getByRole("button", { name: "Usage" })
      .click();
    const times = await page.getByRole("region", { name: "Usage" }).evaluate(async (box) => {
      const times: number[] = [];
      for (let step = 1; step <= 40; step++) {
        await new Promise(requestAnimationFrame);
        const start = performance.now();
        const drawn = new Promise((resolve) =>
          new MutationObserver(resolve).observe(box, { childList: true, subtree: true }),
        );
        box.scrollTop = box.scrollHeight / 3 + (step % 2) * 360;
        box.dispatchEvent(new Event("scroll"));
        await drawn;
        box.querySelector("li")?.getBoundingClientRect();
        times.push(performance.now() - start);
      }
      return times;
    });
    await press("Close");
    return median(times);
  };
  await press("Settings");
  await compare({
    name: "a scroll step in 10,000 usage lines, beside one in 100",
    atMost: 1.3,
    product: scrollStep(10_000),
    baseline: scrollStep(100),
  });
}

function storedUsage(days: number): string {
  const records = datesUpTo(new Date(), days).map((date, day) => ({
    date,
    entries: Array.from({ length: 50 }, (_, index) => ({
      usageSchemaVersion: 2 as const,
      conversationId: `conversation-${day * 10 + (index % 10)}`,
      model: `model-${Math.floor(index / 10)}`,
      requests: 3,
      inputTokens: 1000 + ((day * 7919 + index) % 9000),
      outputTokens: 700,
      cacheReadTokens: 12_000,
      cacheCreationTokens: 0,
    })),
  }));
  return packUsage({ records, conversationTotals: aggregateConversationTotals(records) });
}

async function compareDashboards(): Promise<void> {
  const periodTimes = { 365: [] as number[], 7: [] as number[] };
  /** Opens the usage tab for the first time after a reload, so that the stored records have to be read. */
  const open = (days: 365 | 7) => async () => {
    // Writes the usage records into the page's storage when the page is left. Earlier, the page's own last save would
    // overwrite them.
    const store = (text: string) =>
      addEventListener("pagehide", () => localStorage.setItem("tavo-usage-stats", text));
    await page.evaluate(store, storedUsage(days));
    await reload(page);
    await page.locator("#tavo-boot").waitFor({ state: "detached" });
    await press("Settings");
    const time = await timeClick(entry("Usage"), "figure");
    await page.getByText("model-0").waitFor();
    const changes: number[] = [];
    for (const name of ["Week", "All", "Month", "All", "Today", "All"]) {
      changes.push(
        await timeClick(
          page.getByRole("radio", { name }),
          `[value=${name.toLowerCase()}][aria-checked=true]`,
        ),
      );
    }
    periodTimes[days].push(changes.reduce((sum, change) => sum + change) / changes.length);
    return time;
  };
  await compare({
    name: "the usage tab opens with 365 days, beside 7",
    atMost: 1.5,
    product: open(365),
    baseline: open(7),
  });
  await compare({
    name: "it changes its period",
    atMost: 1.5,
    product: async () => periodTimes[365].shift() as number,
    baseline: async () => periodTimes[7].shift() as number,
  });
}

async function compareStarts(): Promise<void> {
  for (const standIn of cloud.standIns) standIn.hangs = true;
  const starts = await timedStarts();
  const plainHome = mkdtempSync(join(tmpdir(), "tavo-bench-account-"));
  // The test host has stored the sign-in without the system's keyring. With the keyring, the program would not find it.
  const env = { ...answeredBy(model), DBUS_SESSION_BUS_ADDRESS: "unix:path=/nowhere" };
  const start = async (home: string, services = {}) =>
    (await starts.program("typing", { home, env: { ...env, ...services } })).milliseconds;
  try {
    await compare({
      name: "start to typing, signed in with every service hanging, beside one without services",
      atMost: 1.1,
      product: () => start(host.home, cloud.env),
      baseline: () => start(plainHome),
    });
  } finally {
    starts.close();
    rmSync(plainHome, { recursive: true, force: true, maxRetries: 5 });
  }
}

try {
  await signIn(page, cloud.state.addAccount({ wallet }));
  await compareRuns();
  await compareScrolling();
  await compareDashboards();
  await host.quit();
  await compareStarts();
} finally {
  await host.dispose();
  await Promise.all([cloud.stop(), model.stop()]);
}
