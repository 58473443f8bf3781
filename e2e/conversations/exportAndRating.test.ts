import { copyFileSync, existsSync, mkdirSync, readFileSync } from "node:fs";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { json } from "node:stream/consumers";
import { pathToFileURL } from "node:url";
import { chromium, type Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { findBrowser } from "../../desktop/browser/findBrowser.ts";
import { SystemPrograms } from "../browser/support/SystemPrograms.ts";
import { accessibilityFaults } from "../support/accessibility.ts";
import { openPage } from "../support/patience.ts";
import { seedConversations, turn } from "../support/seedConversations.ts";
import { TestHost } from "../support/TestHost.ts";

const KEY = `sk-${"s3cret".repeat(5)}`;
const TITLE = "报价 {{CSS}} $& </script><b>";
const TOLD = `Your key ${KEY} is in /home/lihua/keys.txt`;
const HOSTILE =
  "<script>document.title='x'</script> <img src=x onerror=\"document.title='x'\"> [here](javascript:alert(1))";

const programs = new SystemPrograms();
const ratings: { url?: string; record: Record<string, unknown> }[] = [];
let feedback: Server;
let host: TestHost;
let page: Page;

const told = turn(0, TOLD, {
  thinking: TOLD,
  toolCalls: [
    {
      id: "call",
      name: "read",
      input: { path: "C:\\Users\\lihua\\keys.txt" },
      result: KEY,
      isExecuting: false,
    },
  ],
  timeline: [{ id: "text", type: "text", content: TOLD, status: "final" }],
});

beforeAll(async () => {
  // It never answers.
  feedback = createServer(
    async (request) => void ratings.push({ url: request.url, record: (await json(request)) as never }),
  );
  await new Promise<void>((resolve) => feedback.listen(0, "127.0.0.1", resolve));
  host = await TestHost.start();
  const answers = [
    HOSTILE,
    "| 品名 | 单价 |\n|---|---|\n| 扳手 | 10~20元<br>5~6天，60*40*30cm |",
    "```python\ndef price(): return 1\n```",
    "![Sales](图表/sales 2026.png) ![Costs](costs.png)",
  ];
  const workspacePath = join(host.home, "orders");
  mkdirSync(join(workspacePath, "图表"), { recursive: true });
  copyFileSync(
    join(import.meta.dirname, "../../frontend/public/icon.png"),
    join(workspacePath, "图表", "sales 2026.png"),
  );
  const others = Array.from({ length: 59 }, (_, number) => turn(number + 1, answers[number] ?? "Fine"));
  await seedConversations(host, [
    { id: "long", title: TITLE, workspacePath, messages: [...told, ...others.flat()] },
    { id: "Rated", messages: told },
    { id: "Unreadable" },
  ]);
  await host.quit();
  mkdirSync(join(host.dataDirectory, "conversations", "Unreadable", "events.jsonl"), { recursive: true });
  const env = {
    ...programs.env,
    TAVOAGENT_FEEDBACK_BASE_URL: `http://127.0.0.1:${(feedback.address() as AddressInfo).port}`,
  };
  host = await TestHost.start({ window: "headless", home: host.home, env });
  page = await host.page();
});
afterAll(async () => {
  await host.dispose();
  feedback.close().closeAllConnections();
  programs.remove();
});

const row = (title: string) => page.getByRole("navigation").first().getByText(title, { exact: true });
const exportButton = () => page.getByRole("button", { name: "Export as HTML" });

async function openExport(title: string): Promise<void> {
  await row(title).click({ button: "right" });
  await page.getByRole("menuitem", { name: "Export" }).click();
}

test("a conversation is exported whole, without its secrets, as a page that another browser opens offline", async () => {
  await row(TITLE).click();
  await expect.poll(() => page.locator(".message-list .answer").count()).toBe(24);
  await openExport(TITLE);
  await page.getByText("… 70 more").waitFor();
  expect(await accessibilityFaults(page, "[role=dialog]")).toEqual([]);
  await exportButton().click();
  await expect.poll(() => programs.calls("zenity")).toHaveLength(1);
  const file = join(programs.folder, "chat.html");
  programs.choose(file);
  await exportButton().click();
  await page.getByRole("dialog").waitFor({ state: "detached" });
  expect(await page.locator(".message-list .answer").count()).toBe(24);

  const html = readFileSync(file, "utf8");
  const data = Buffer.from(/id="session-data"[^>]*>([^<]+)/.exec(html)?.[1] ?? "", "base64").toString();
  expect(data).toContain("[REDACTED:openai-key] is in ~/keys.txt");
  expect(html + data).not.toMatch(/s3cret|lihua/);

  const browser = await chromium.launch({ executablePath: findBrowser() });
  try {
    const reader = await openPage(browser, { offline: true });
    await reader.goto(pathToFileURL(file).href);
    expect([await reader.title(), await reader.locator("h1").innerText()]).toEqual([TITLE, TITLE]);
    expect(await reader.locator(".message").count()).toBe(120);
    expect(await reader.locator("td").allInnerTexts()).toEqual(["扳手", "10~20元\n5~6天，60*40*30cm"]);
    expect(await reader.locator(".hljs-keyword").allInnerTexts()).toEqual(["def", "return"]);
    expect(await reader.locator("#messages :is(script, img, a)").count()).toBe(1);
    const picture = reader.locator("#messages p", { hasText: "Costs" }).locator("img");
    expect(await picture.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBeGreaterThan(0);
    expect(await reader.locator(".logo").evaluate((logo: HTMLImageElement) => logo.naturalWidth)).toBe(96);
    expect(await reader.locator(".tool-call-body").isVisible()).toBe(false);
    await reader.locator(".tool-call-header").click();
    expect(await reader.locator(".tool-call-body").innerText()).toMatch(/参数.*keys\.txt.*结果.*REDACTED/s);
  } finally {
    await browser.close();
  }
});

test("when the messages cannot be read, the export says so and writes no file", async () => {
  const file = join(programs.folder, "empty.html");
  programs.choose(file);
  await openExport("Unreadable");
  await page.getByText("The export failed").waitFor();
  expect(await exportButton().isDisabled()).toBe(true);
  await page.keyboard.press("Escape");
  expect(existsSync(file)).toBe(false);
});

test("a rating is one record with a redacted bundle; taking it back sends nothing, and a dead service disturbs nothing", async () => {
  await row("Rated").click();
  const answer = page.locator(".answer", { hasText: "Your key" });
  const button = (name: string) => page.getByRole("button", { name: new RegExp(`^${name}`) });
  await answer.hover();
  await button("Helpful").click();
  await expect.poll(() => ratings).toHaveLength(1);
  expect(ratings[0]).toMatchObject({
    url: "/api/feedback/index.php",
    record: {
      deviceId: expect.any(String),
      conversationId: "Rated",
      messageId: "a0",
      rating: "positive",
      skillName: null,
      loginName: null,
      conversation: { schema: { tavoShareVersion: 1 }, stats: { redactionCount: 6 } },
    },
  });
  expect(JSON.stringify(ratings)).not.toMatch(/s3cret|lihua/);

  await page.locator(".composer-editor").click();
  await answer.hover();
  expect(await button("Helpful").getAttribute("aria-pressed")).toBe("true");
  await button("Helpful").click();
  await button("Not helpful").click();
  await expect.poll(() => ratings.map(({ record }) => record.rating)).toEqual(["positive", "negative"]);
  expect(ratings[1]?.record.deviceId).toBe(ratings[0]?.record.deviceId);

  feedback.close().closeAllConnections();
  const sent = page.waitForRequest((request) => request.postData()?.includes("positive") === true);
  await button("Helpful").click();
  await (await sent).response();
  // Where the export lies may still be told.
  const others = page.getByRole("alert").filter({ hasNotText: "Saved" });
  expect(await others.allInnerTexts()).toEqual([]);
});
