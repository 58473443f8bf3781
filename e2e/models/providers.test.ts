import { mkdirSync, renameSync, rmdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterEach, beforeEach, expect, test } from "vitest";
import { invokeCommand } from "../../shared/api/commands.ts";
import { allRest, sendMessage } from "../support/chatWindow.ts";
import { closeSettings } from "../support/connectModel.ts";
import { ModelServer } from "../support/modelServer/ModelServer.ts";
import { TestHost, until } from "../support/TestHost.ts";

let vendors: ModelServer;
let host: TestHost;
beforeEach(async () => {
  vendors = await ModelServer.start();
  vendors.models = [{ id: "own-model", context_length: 32_000 }];
  vendors.otherwise = () => ["Hi"];
});
afterEach(async () => {
  await host?.dispose();
  await vendors.stop();
});

async function start(home?: string): Promise<Page> {
  const vendorNames = ["openrouter.ai", "api.deepseek.com", "api.openai.com", "api.anthropic.com"];
  const env = { TAVOAGENT_VENDOR_HOSTS: vendorNames.map((name) => `${name}=${vendors.url}`).join(" ") };
  host = await TestHost.start({ window: "headless", home, env });
  return host.page();
}

async function startInSettings(home?: string): Promise<Page> {
  const page = await start(home);
  await press(page, "Settings");
  return page;
}

const press = (page: Page, name: string) => page.getByRole("button", { name, exact: true }).first().click();
const keyField = (page: Page) => page.getByLabel("API key", { exact: true });

async function addDeepSeek(page: Page, key: string) {
  await press(page, "Add provider");
  await press(page, "DeepSeek");
  await keyField(page).fill(key);
  await press(page, "Save");
}

const storedSettings = (page: Page) => page.evaluate(() => localStorage.getItem("tavo-settings"));

test("two providers keep their keys over a restart, also when one is renamed before its key was needed", async () => {
  let page = await startInSettings();
  await addDeepSeek(page, "sk-deep");
  await press(page, "Add provider");
  await press(page, "OpenAI-compatible API");
  await page.getByLabel("Name").fill("Relay");
  await page.getByLabel("Base URL").fill(vendors.url);
  await keyField(page).fill("sk-relay");
  await press(page, "Get models");
  await page.getByText("1 selected").waitFor();
  await press(page, "Save");
  await page.getByText("Providers enabled: 2").waitFor();
  await host.quit();

  page = await startInSettings(host.home);
  await press(page, "Edit Relay");
  // Not the ChatGPT subscription, though it is called like it.
  await page.getByLabel("Name").fill("Codex relay");
  await page.keyboard.press("Enter");
  await press(page, "Edit Codex relay");
  await host.quit();

  page = await start(host.home);
  await press(page, "DeepSeek V4 Pro");
  await page.getByRole("button", { name: "own-model" }).click();
  // The list hands the keyboard back to its button a moment after it has closed.
  await page.locator("button[title='own-model']:focus").waitFor();
  await page.getByRole("textbox").fill("Hello");
  await page.keyboard.press("Enter");
  await until(() => vendors.requests.length > 0);
  expect(vendors.requests[0]?.headers.authorization).toBe("Bearer sk-relay");

  await press(page, "Settings");
  await press(page, "Edit DeepSeek");
  await press(page, "Test connection");
  await page.getByText(/^\d+ms$/).waitFor();
  expect(vendors.requests.at(-1)?.headers.authorization).toBe("Bearer sk-deep");
  expect(vendors.refusals).toEqual([]);
  expect(await storedSettings(page)).not.toContain("sk-");
});

test("each provider is entered anew, and the first of its models that can run the agent is taken", async () => {
  vendors.models = ["gpt-4-0613", "gpt-image-2", "gpt-4.1"].map((id) => ({ id }));
  const page = await startInSettings();
  await addDeepSeek(page, "sk-deep");
  await press(page, "Add provider");
  await press(page, "OpenAI");
  expect(await keyField(page).inputValue()).toBe("");
  await keyField(page).fill("sk-open");
  await press(page, "Get models");
  await page.getByText("3 selected").waitFor();
  await press(page, "Save");
  await page.getByText("Providers enabled: 2").waitFor();
  await page.getByRole("switch", { name: "Enable DeepSeek" }).click();
  await closeSettings(page);
  await page.locator("button[title='gpt-4.1']").waitFor();
});

test("a day with Claude by its vendor's own address is paid for once: nine tenths come from the cache", async () => {
  vendors.models = [{ id: "claude-sonnet-4-6" }];
  const page = await startInSettings();
  await press(page, "Add provider");
  await press(page, "OpenAI-compatible API");
  await page.getByLabel("Name").fill("Claude");
  await page.getByLabel("Base URL").fill("https://api.anthropic.com");
  await keyField(page).fill("sk-claude");
  await press(page, "Get models");
  await page.getByText("1 selected").waitFor();
  await press(page, "Test connection");
  await page.getByText("Connected in").waitFor();
  await press(page, "Save");
  await closeSettings(page);

  const prices = join(host.home, "prices.csv");
  writeFileSync(prices, "Ball valve DN50;brass;12.50\n".repeat(30));
  const reads = { toolCall: "read", arguments: { path: prices } };
  for (const chat of ["Brandt", "Ferrari"]) {
    if (chat === "Ferrari") await press(page, "New chat");
    for (const number of [1, 2, 3, 4, 5]) {
      vendors.cache.minutes += 9;
      const answer = `${chat} has answer ${number}`;
      vendors.play([reads], Array(12).fill(reads), [reads], [answer]);
      await sendMessage(page, `What does ${chat} pay?`);
      await page.getByText(answer).waitFor();
      await allRest(page);
    }
  }
  const { input, cacheRead, cacheWrite } = vendors.cache.counts;
  expect(cacheRead / (input + cacheRead + cacheWrite)).toBeGreaterThan(0.9);
  expect(vendors.refusals).toEqual([]);
});

test("a secret store that fails is reported, and gets the key as soon as it works again", async () => {
  let page = await startInSettings();
  await addDeepSeek(page, "sk-old");
  await until(() => secret("provider:deepseek"));

  const file = join(host.dataDirectory, "secrets.json");
  renameSync(file, `${file}.aside`);
  mkdirSync(file);
  await press(page, "Edit DeepSeek");
  await keyField(page).fill("sk-new");
  await page.keyboard.press("Enter");
  await page.getByText("The API key could not be saved").waitFor();
  await press(page, "Clear all API keys");
  await press(page, "OK");
  await page.getByText("The API keys could not be cleared").waitFor();
  expect(await keyField(page).inputValue()).toBe("sk-new");

  rmdirSync(file);
  renameSync(`${file}.aside`, file);
  await page.getByText("not stored on this device yet").waitFor({ state: "detached" });
  await host.quit();
  page = await startInSettings(host.home);
  await press(page, "Edit DeepSeek");
  expect(await keyField(page).inputValue()).toBe("sk-new");
});

test("what an old version kept in its settings finds its new place", async () => {
  let page = await startInSettings();
  const connectors = [{ name: "crm", command: "crm", env: { TOKEN: "t" } }, { name: "known" }];
  const old = {
    provider: "deepseek",
    model: "deepseek-chat",
    apiKeys: { deepseek: "sk-deep", moonshot: "sk-moon" },
    mcpServers: connectors,
    digitalHumanConfigs: { shop: { code: "kept" } },
  };
  await page.evaluate(
    ([settings, known]) => {
      localStorage.setItem("tavo-settings", JSON.stringify({ state: settings, version: 0 }));
      localStorage.setItem("tavo-mcp-store", JSON.stringify({ state: { servers: { known } }, version: 2 }));
      // This page still saves its own settings now and then.
      Storage.prototype.setItem = () => {};
    },
    [old, { config: { name: "known", command: "mine" } }] as const,
  );
  await host.quit();

  page = await startInSettings(host.home);
  await until(async () => (await storedSettings(page))?.includes("sk-") === false);
  expect([await secret("provider:deepseek"), await secret("provider:moonshot")]).toEqual([
    "sk-deep",
    "sk-moon",
  ]);
  expect(await storedSettings(page)).not.toContain("mcpServers");
  expect(await storedSettings(page)).toContain('{"shop":{"code":"kept"}}');
  const moved = () => page.evaluate(() => localStorage.getItem("tavo-mcp-store"));
  await until(async () => (await moved())?.includes('"TOKEN":""'));
  expect(await secret("mcp:server:crm:credential")).toBe('{"env":{"TOKEN":"t"}}');
  expect(JSON.parse((await moved()) ?? "").state.servers).toMatchObject({
    crm: { config: { name: "crm", command: "crm", enabled: true }, status: "disconnected", tools: [] },
    known: { config: { command: "mine" } },
  });
  await page.getByText("Providers enabled: 2").waitFor();
});

async function secret(key: string): Promise<unknown> {
  const answer = await host.call(invokeCommand, { cmd: "secret_get", args: { key } });
  return answer.success && answer.data;
}
