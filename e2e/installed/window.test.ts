import { existsSync, globSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { findBrowser } from "../../desktop/browser/findBrowser.ts";
import { invokeCommand } from "../../shared/api/commands.ts";
import { listConversations } from "../../shared/api/conversations.ts";
import { emitEvent } from "../../shared/api/events.ts";
import type { MainWindowBridge } from "../../shared/bridge.ts";
import { PYTHON_PROGRESS } from "../../shared/pythonProgress.ts";
import { accessibilityFaults } from "../support/accessibility.ts";
import { answeredBy, connectModel } from "../support/connectModel.ts";
import { holdTimers } from "../support/holdTimers.ts";
import { ModelServer } from "../support/modelServer/ModelServer.ts";
import { reload, TestHost, until } from "../support/TestHost.ts";
import { DevToolsPort } from "./support/DevToolsPort.ts";

let model: ModelServer;
let host: TestHost;
let page: Page;

beforeAll(async () => {
  model = await ModelServer.start();
  host = await TestHost.start({ window: "headless", env: answeredBy(model) });
  page = await host.page({ keepsGuide: true });
});
afterAll(async () => {
  await host.dispose();
  await model.stop();
});

const button = (name: string) => page.getByRole("button", { name, exact: true }).first();
const row = (title: string) => page.getByRole("navigation").getByRole("button", { name: title });
const marker = () => join(host.dataDirectory, "gpu-crash.json");

async function say(text: string): Promise<void> {
  await page.locator(".composer-editor").fill(text);
  await page.locator(".composer-editor").press("Enter");
}

/** Kills a kind of the browser's processes, and waits until a new page stands. */
async function crashAndReturn(kind: "renderer" | "GPU"): Promise<void> {
  const browser = await DevToolsPort.of(host);
  await page.evaluate(() => Object.assign(globalThis, { isOldPage: true }));
  await host.detach();
  await browser.kill(kind);
  await until(() => browser.evaluate("globalThis.__tavoRootMounted && !globalThis.isOldPage"));
  browser.close();
  page = await host.page();
}

test("a new user is greeted by the guide, which leads to the model services and then stays away", async () => {
  const guide = page.getByRole("dialog", { name: "Welcome to TavoAgent" });
  await guide.waitFor();
  expect(await accessibilityFaults(page)).toEqual([]);
  await guide.getByRole("button", { name: "Connect an AI model" }).click();
  await button("Add provider").waitFor();
  await guide.waitFor({ state: "detached" });
  await reload(page);
  await page.locator("#tavo-boot").waitFor({ state: "detached" });
  await connectModel(page);
  expect(await guide.count()).toBe(0);
});

test("installing Python is told in two toasts, and a failure in a third", async () => {
  for (const phase of ["checking", "downloading", "ready", "error"]) {
    await host.call(emitEvent, { event: PYTHON_PROGRESS, payload: { phase, message: `Told: ${phase}` } });
  }
  await page.getByText("Python setup failed").waitFor();
  expect(await page.getByText("Told: downloading").count()).toBe(0);
  await page.getByText("Told: checking").waitFor();
});

test("the page can ask for the firewall's repair", async () => {
  const result = await page.evaluate(() =>
    (globalThis as unknown as MainWindowBridge).__TAVOAGENT_BACKEND__.repairFirewall?.(),
  );
  expect(result).toMatchObject({ platform: process.platform });
});

test("a page that is killed in mid-answer comes back, with what was stored and one notice", async () => {
  model.play(
    ["This is stored.", { toolCall: "bash", arguments: { command: "true" } }],
    ["Never said", new Promise(() => {})],
  );
  // Every ten seconds a growing answer is stored: a slow machine would have more of it on disk than a quick one.
  await holdTimers(page, 10_000);
  await say("Work for long");
  await page.getByText("Never said").waitFor();
  const journals = () => globSync(join(host.dataDirectory, "conversations", "*", "events.jsonl"));
  await until(() => journals().some((file) => readFileSync(file, "utf8").includes("This is stored.")));
  await crashAndReturn("renderer");
  await row("Work for long").click();
  await page.getByText("The previous conversation stopped").waitFor();
  expect(await page.getByText("The previous conversation stopped").count()).toBe(1);
  await page.getByText("This is stored.").waitFor();
  expect(host.output).toContain("Renderer process gone: killed");
});

test("a notice about another conversation puts a count on its row, until it is opened", async () => {
  let conversationId: string | undefined;
  // The page tells the host of it two seconds later.
  await until(async () => {
    const index = await host.call(listConversations, {});
    [conversationId] = index.success ? Object.keys(index.data.entries) : [];
    return conversationId;
  });
  for (const id of ["a", "b"]) {
    const notice = { id, type: "skill_patch", tier: "L2", source: "agent", dedupKey: id, createdAt: 1 };
    const notice_json = JSON.stringify({ ...notice, payload: { conversationId } });
    const entry = { notice_id: id, notice_json, expires_at: Date.now() + 3_600_000 };
    await host.call(invokeCommand, { cmd: "notice_inbox_insert", args: { entry } });
  }
  await button("New chat").click();
  await reload(page);
  const count = page.getByRole("img", { name: "Unread notices: 2" });
  await count.waitFor();
  await row("Work for long").click();
  await button("New chat").hover();
  await expect
    .poll(() => page.getByRole("img", { name: "Unread notices", includeHidden: true }).count())
    .toBe(0);
});

test.runIf(process.platform === "linux")(
  "after the graphics process is killed the page ends its answer and returns, and exactly one start does without it",
  async () => {
    await button("New chat").click();
    const reloads = until(() => host.output.includes("Reloading window after GPU"));
    model.play(["Half an answer", reloads.then(() => delay(2000)), " and the rest"]);
    await say("Draft a letter");
    await page.getByText("Half an answer").waitFor();
    await crashAndReturn("GPU");
    await row("Draft a letter").click();
    await page.getByText("Half an answer and the rest").waitFor();
    expect(JSON.parse(readFileSync(marker(), "utf8"))).toMatchObject({ reason: "crashed" });

    for (const isSoftware of [true, false]) {
      await host.quit();
      host = await TestHost.start({ window: "headless", home: host.home });
      page = await host.page();
      const browser = await DevToolsPort.of(host);
      expect((await browser.commandLine()).includes("--disable-gpu")).toBe(isSoftware);
      browser.close();
      expect(existsSync(marker())).toBe(false);
    }
  },
);

test.runIf(process.platform === "linux")(
  "a graphics process that crashes before the program has looked at it is noticed too",
  async () => {
    // With the rendering that stands in for a graphics card.
    const browser = join(host.home, "browser.sh");
    const card = "--use-angle=swiftshader --enable-unsafe-swiftshader --ignore-gpu-blocklist";
    writeFileSync(browser, `#!/bin/sh\nexec "${findBrowser()}" "$@" ${card}\n`, { mode: 0o755 });
    await host.quit();
    host = await TestHost.start({
      window: "headless",
      home: host.home,
      env: { TAVOAGENT_BROWSER: browser },
    });
    const port = await DevToolsPort.of(host);
    await port.kill("GPU");
    port.close();
    await expect.poll(() => existsSync(marker())).toBe(true);
  },
);
