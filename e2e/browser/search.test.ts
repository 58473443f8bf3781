import { mkdtempSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text as textOf } from "node:stream/consumers";
import iconv from "iconv-lite";
import { afterAll, afterEach, expect, onTestFinished, test } from "vitest";
import { parseSearchResults } from "../../frontend/messages/sources/searchResults.ts";
import { HeadlessAgent } from "../subagents/support/HeadlessAgent.ts";
import { ChatClient } from "../support/ChatClient.ts";
import { sendMessage } from "../support/chatWindow.ts";
import { answeredBy, connectModel } from "../support/connectModel.ts";
import { ModelServer } from "../support/modelServer/ModelServer.ts";
import { ORDINARY_TEXTS } from "../support/ordinaryTexts.ts";
import { TestHost } from "../support/TestHost.ts";
import { playCalls, resultsSeenBy, type ToolCall, turnOf } from "../tools/support/toolCalls.ts";
import { PanelDriver } from "./support/PanelDriver.ts";
import { SearchEngines, showPage } from "./support/SearchEngines.ts";
import { crashViewProcesses, livePages } from "./support/viewBrowser.ts";

const importers = {
  title: "Bearing importers --> Hanoi",
  url: "https://importers.example/hanoi?id=1",
  snippet: "They buy bearings",
};
const report = { title: "轴承市场报告", url: "https://report.example/a", snippet: "2026 年" };

const ARTICLE = "# 轴承出口指南\n\n".padEnd(30_000, "正文。");

const [engines, model] = await Promise.all([SearchEngines.start(), ModelServer.start()]);
/** What the agent fetches. The path says how it answers. */
const asked: { url: string; method: string; type: string; body: string }[] = [];
const web = createServer(async (request, response) => {
  const { url = "", method = "", headers } = request;
  asked.push({ url, method, type: headers["content-type"] ?? "", body: await textOf(request) });
  if (url.startsWith("/reader/")) response.writeHead(url.endsWith("/paid") ? 451 : 200).end(ARTICLE);
  else if (url === "/endless") {
    const more = () => response.write("x".repeat(2 ** 20));
    response.on("drain", more);
    more();
  } else if (url === "/gbk") {
    const page = iconv.encode(ORDINARY_TEXTS.join("\n"), "gb18030");
    response.writeHead(200, { "Content-Type": "text/html; charset=GBK" }).end(page);
  } else if (url.startsWith("/to?")) response.writeHead(307, { Location: url.slice(4) }).end();
  else if (url === "/broken") response.writeHead(500).end();
  else response.end(`The page at ${url}`);
});
await new Promise<void>((resolve) => web.listen(0, "127.0.0.1", resolve));
const origin = `http://127.0.0.1:${(web.address() as AddressInfo).port}`;

const env = {
  TAVOAGENT_AGENT_BROWSER: "",
  TAVOAGENT_VENDOR_HOSTS: `${answeredBy(model).TAVOAGENT_VENDOR_HOSTS} ${engines.vendorHosts} r.jina.ai=${origin}/reader 203.0.113.7=${origin}`,
};
const host = await TestHost.start({ window: "headless", env });
const panel = await PanelDriver.withConversations(host, ["Alpha", "Beta"]);
await connectModel(panel.page);
// Starts the browser of the web pages.
await panel.ask("createTab", undefined, "Others", false);
afterEach(() => {
  expect(model.refusals).toEqual([]);
  engines.reset();
  asked.length = 0;
});
afterAll(async () => {
  await host.dispose();
  web.closeAllConnections();
  web.close();
  await Promise.all([engines.stop(), model.stop()]);
});

test("each engine is asked at its address, and read in its own shape", async () => {
  engines.results = [importers, report];
  const searches: [address: string, input?: object][] = [
    [
      "www.google.com/search?q=pump+%26+valve&num=20&hl=ja&gl=jp&pws=0&tbs=qdr%3Aw",
      { engine: "google", count: 25, region: "jp", freshness: "week" },
    ],
    [
      "www.bing.com/search?q=pump+%26+valve&ensearch=1&setlang=en-us&mkt=en-US&filters=ex1%3A%22ez1%22",
      { engine: "bing-global", freshness: "day" },
    ],
    ["www.bing.com/search?q=pump+%26+valve&setlang=zh-hans&mkt=zh-CN", { engine: "bing-cn" }],
    ["www.baidu.com/s?wd=pump%20%26%20valve&rn=10", { engine: "baidu", freshness: "day" }],
    ["duckduckgo.com/?q=pump+%26+valve&ia=web&kl=us-en&df=m", { engine: "duckduckgo", freshness: "month" }],
    ["search.brave.com/search?q=pump+%26+valve&source=web&tf=pw", { engine: "brave", freshness: "week" }],
    ["www.sogou.com/web?query=pump%20%26%20valve", { engine: "sogou" }],
    ["www.so.com/s?q=pump%20%26%20valve", { engine: "so360" }],
    ["yandex.com/search/?text=pump%20%26%20valve&lr=213", { engine: "yandex" }],
    ["search.naver.com/search.naver?query=pump%20%26%20valve", { engine: "naver" }],
    ["search.yahoo.co.jp/search?p=pump%20%26%20valve", { engine: "yahoo-jp" }],
    ["www.google.com/search?q=pump+%26+valve&tbm=nws&num=10&hl=en&gl=us&pws=0", { scene: "news" }],
    ["www.bing.com/news/search?q=pump+%26+valve&ensearch=1&setlang=en-us&mkt=en-US&form=QBNH"],
  ];
  const calls = searches.flatMap(([, input]): ToolCall[] =>
    input ? [["web_search", { query: " pump & valve ", ...input }]] : [],
  );
  const results = await turnOf(new ChatClient(host, model), model, ...calls);
  // The last two are one search, whose engines are asked at the same time.
  expect(engines.requests.toSorted()).toEqual(searches.map(([address]) => `https://${address}`).toSorted());
  const expected = [importers, report].map(({ title, url }) => ({
    title,
    url,
    source: new URL(url).hostname,
  }));
  for (const { text } of results) expect(parseSearchResults(text)).toEqual(expected);
});

test("one page behind three links is one source of the answer, and the user goes on typing meanwhile", async () => {
  const { page } = panel;
  const others = Array.from({ length: 19 }, (_, index) => ({
    title: `Trade fair ${"ABCDEFGHIJKLMNOPQRS"[index]}`,
    url: `https://fair${index}.example/`,
    snippet: "A fair for bearings. ".repeat(30),
  }));
  const tracked = { ...importers, url: `${importers.url}&utm_source=news#top` };
  engines.results = [importers, ...others];
  engines.instead("search.brave.com/search", (response) =>
    engines.show(response, "search.brave.com/search", [tracked]),
  );
  await panel.turnTo("Alpha");
  await panel.ask("searchWeb", { query: "bearings", engine: "bing-cn" }, "Alpha");
  await panel.shows("other");
  const before = (await livePages(host)).length;
  const arrived = Promise.withResolvers<void>();
  const typed = arrived.promise.then(async () => {
    await page.getByText("web search", { exact: true }).waitFor();
    await page.keyboard.type("And in ");
  });
  engines.instead("www.bing.com/search", (response, results) => {
    arrived.resolve();
    void typed.then(() => engines.show(response, "www.bing.com/search", results));
  });

  const composer = page.locator(".composer-editor");
  playCalls(model, [
    "web_search",
    { query: "bearing importers", scene: "technical", mode: "deep", count: 20 },
  ]);
  await composer.fill("Who buys bearings?");
  await composer.press("Enter");
  await page.locator(".message-list").getByText("Done.").waitFor();
  await page.keyboard.type("Hue?");
  expect(await composer.innerText()).toBe("And in Hue?");

  await page.getByRole("button", { name: "Sources 20" }).click();
  await page.locator(".source-card").getByText(importers.title).waitFor();
  expect(await panel.rail()).toBe("[Search]");
  await expect.poll(() => livePages(host)).toHaveLength(before);
});

test("an engine that fails costs its own results alone, and the tab is used again", async () => {
  engines.results = [importers];
  engines.instead("www.bing.com/search", (response) =>
    response.writeHead(302, { Location: "https://www.bing.com/?rdr=1" }).end(),
  );
  engines.instead("www.bing.com/", (response) => showPage(response, "<h1>Bing"));
  engines.instead("www.google.com/search", () => {});
  engines.instead("duckduckgo.com/", (response) => response.destroy());
  // None of its classes is known any more.
  engines.instead("search.brave.com/search", (response, [result]) =>
    showPage(response, `<div class="svelte-1x"><h2><a href="${result?.url}">${result?.title}</a></h2></div>`),
  );
  const chat = new ChatClient(host, model);
  const before = (await livePages(host)).length;
  const search = (query: string): ToolCall => ["web_search", { query, scene: "global", mode: "deep" }];
  const [some] = await turnOf(chat, model, search("captcha"));
  expect(some?.text).toContain("来源：Brave Search）\n提示：部分搜索源不可用，已自动切换。");

  engines.instead("search.brave.com/search", (response) => showPage(response, "<p>Verify you are human"));
  engines.instead("www.google.com/search", (response) => showPage(response, "Nothing"));
  const [none] = await turnOf(chat, model, search("captcha"));
  expect(none?.text).toBe(
    "没有找到与「captcha」相关的搜索结果。\n搜索源状态：Google: 搜索页没有可用的自然结果；Bing 国际版: Bing 未进入指定搜索结果页，已停止读取首页内容；DuckDuckGo: 连接失败；Brave Search: Brave Search 返回了验证页或人机检查",
  );
  // The search tab, and no hidden page.
  await expect.poll(() => livePages(host)).toHaveLength(before + 1);
});

test("two searches of one conversation take turns in its tab", async () => {
  engines.results = [report];
  const search = (query: string) => panel.ask("searchWeb", { query, engine: "bing-cn" }, "Alpha");
  const found = await Promise.all([search("one"), search("two")]);
  expect(found.map(({ providers }) => providers)).toEqual([["bing-cn"], ["bing-cn"]]);
});

test("a search leaves the page alone into which the user has typed something", async () => {
  engines.results = [report];
  const search = () => panel.ask("searchWeb", { query: "fairs", engine: "bing-cn" }, "Alpha");
  const tabs = async () => (await panel.ask("getSessionState", "Alpha")).tabs;
  await panel.turnTo("Alpha");
  await search();
  const inquiry = `${origin}/inquiry`;
  await panel.go(inquiry);
  await expect.poll(tabs).toMatchObject([{ url: inquiry, isLoading: false }]);
  await panel.shows("other");
  await panel.clickPage();
  await panel.page.keyboard.type("Dear Ms Nguyen");
  for (let count = 0; count < 2; count++) await search();
  const results = expect.stringContaining("www.bing.com/search");
  expect(await tabs()).toMatchObject([{ url: inquiry }, { url: results }]);
});

test("the agent stays at the page that it has opened, whatever it searches next", async () => {
  engines.results = [report];
  const chat = new ChatClient(host, model);
  const search = (query: string): ToolCall => ["web_search", { query, engine: "bing-cn" }];
  for (const path of ["/fair", "/prices"]) {
    const open: ToolCall = ["browser_action", { action: "open", url: origin + path }];
    const read: ToolCall = ["browser_action", { action: "read" }];
    const results = await turnOf(chat, model, search("one"), open, search("two"), read);
    expect(results.at(-1)?.text).toContain(`The page at ${path}`);
  }
  // The tabs of the first turn serve the second.
  expect((await panel.ask("getSessionState", chat.conversationId)).tabs).toHaveLength(2);
});

test("neither a search nor the end of a turn takes the page or the file away in which the user writes", async () => {
  engines.results = [report];
  const { page } = panel;
  const state = () => panel.ask("getState");
  const isWriting = Promise.withResolvers<void>();
  model.play(
    [isWriting.promise, { toolCall: "web_search", arguments: { query: "fairs", engine: "bing-cn" } }],
    [{ toolCall: "write", arguments: { path: "fairs.md", content: "# Fairs" } }],
    ["All written."],
  );
  await panel.openIn("Beta");
  await panel.go(`${origin}/letter`);
  await panel.shows("other");
  const letter = (await state()).activeWorkbenchTabId;
  await sendMessage(page, "Which fairs are there?");
  await panel.clickPage();
  await page.keyboard.type("Dear Ms Nguyen");
  isWriting.resolve();
  await page.locator(".message-list").getByText("All written.").waitFor();
  const file = page.locator(".file-chip-main", { hasText: "fairs.md" });
  await file.waitFor();
  const { activeWorkbenchTabId, workbenchTabs } = await state();
  expect(workbenchTabs).toHaveLength(2);
  expect(activeWorkbenchTabId).toBe(letter);
  await page.keyboard.type(", ");
  expect(await page.locator("main .composer-editor").innerText()).toBe("");

  await file.click();
  await panel.button("Edit file").click();
  const editor = page.locator(".cm-content[contenteditable=true]");
  await editor.and(page.locator(":focus")).waitFor();
  await page.keyboard.type("Trade ");
  const isEdited = async () => (await state()).workbenchTabs.some((tab) => tab.type === "file" && tab.dirty);
  await expect.poll(isEdited).toBe(true);
  await panel.ask("searchWeb", { query: "fairs", engine: "bing-cn" }, "Beta");
  await page.keyboard.type("and ");
  expect(await editor.innerText()).toBe("Trade and # Fairs");
  // The agent is told of what is not saved, in whichever chat it works.
  await page.keyboard.press("ControlOrMeta+s");
  await expect.poll(isEdited).toBe(false);
});

test("a stopped search asks no further engine, and lets go of its tab", async () => {
  for (const place of ["www.bing.com/search", "www.google.com/search"]) engines.instead(place, () => {});
  const chat = new ChatClient(host, model);
  const state = () => panel.ask("getSessionState", chat.conversationId);
  model.play([{ toolCall: "web_search", arguments: { query: "pumps", scene: "global", mode: "deep" } }]);
  const run = await chat.say("Search");
  await expect.poll(() => engines.requests.length).toBe(2);
  expect((await state()).agentStatus).toEqual({ busy: true, toolName: "web_search" });
  run.stop();
  await expect.poll(async () => (await state()).agentStatus.busy).toBe(false);

  // A tab that is held keeps its page when others need room.
  for (let count = 0; count < 8; count++) await panel.ask("createTab", undefined, "Others", false);
  expect((await state()).tabs).toMatchObject([{ discarded: true }]);
  expect(engines.requests).toHaveLength(2);
});

test("an editor's agent searches without a window, and beside the program that has one", async () => {
  engines.results = [report];
  const home = mkdtempSync(join(tmpdir(), "tavo-test-"));
  const agent = await HeadlessAgent.start({
    transport: "stdio",
    home,
    env: {
      ...env,
      TAVOAGENT_ACP_PROVIDER: "openai",
      TAVOAGENT_ACP_MODEL: "scripted",
      TAVOAGENT_ACP_API_FORMAT: "openai-compatible",
      TAVOAGENT_ACP_BASE_URL: `${model.url}/v1`,
      TAVOAGENT_ACP_API_KEY: "sk-headless",
    },
  });
  onTestFinished(async () => {
    await agent.stop();
    rmSync(home, { recursive: true, force: true, maxRetries: 5 });
  });
  const editor = await agent.connect();
  playCalls(
    model,
    ["web_search", { query: "轴承", mode: "fast" }],
    ["http_fetch", { url: "https://203.0.113.7/paid" }],
  );
  await editor.prompt(await editor.open(home), "Search");
  expect(resultsSeenBy(model)).toEqual([
    expect.stringContaining("1. **轴承市场报告** — report.example"),
    expect.stringContaining("The page at /paid"),
  ]);
});

test("http_fetch reads articles, speaks to interfaces, and reaches nothing that controls the program", async () => {
  const apiPort = new URL(host.apiBase).port;
  const cases: [input: object, answer: string][] = [
    [{ url: "https://203.0.113.7/guide?a=1" }, `${ARTICLE.slice(0, 20_000)}\n…[truncated 10000 chars]`],
    [
      { url: "https://203.0.113.7/guide", maxChars: 5 },
      `${ARTICLE.slice(0, 1000)}\n…[truncated 29000 chars]`,
    ],
    [{ url: "https://203.0.113.7/paid" }, "The page at /paid"],
    [{ url: "https://203.0.113.7/guide", extract: "raw", maxChars: 8 }, "The page\n…[truncated 10 chars]"],
    // Meant for this computer and for a colleague's: the reader's service must not hear of them.
    [{ url: `${origin}/prices` }, "The page at /prices"],
    [{ url: "https://me:secret@203.0.113.7/private" }, "The page at /private"],
    [
      {
        url: `${origin}/to?/order`,
        method: "POST",
        body: { 件: 1 },
        headers: { "Content-Type": "application/json" },
      },
      "The page at /order",
    ],
    [{ url: `${origin}/gbk` }, ORDINARY_TEXTS.join("\n")],
    [{ url: `${origin}/broken`, method: "POST" }, "HTTP 500\n\n"],
    [
      { url: `${origin}/endless`, maxChars: 3 },
      "xxx\n…[truncated 10485757 chars]\n…[the answer goes on; reading was stopped]",
    ],
  ];
  const refused: [url: string, answer: string][] = [
    ["file:///etc/passwd", "Error: url must start with http:// or https://"],
    [`${host.apiBase}/health`, `Error: 不允许访问端口 ${apiPort}`],
    [`${origin}/to?http://localhost:${apiPort}/api/v1/health`, `Error: 不允许访问端口 ${apiPort}`],
  ];
  await turnOf(
    new ChatClient(host, model),
    model,
    ...[...cases.map(([input]) => input), ...refused.map(([url]) => ({ url }))].map(
      (input): ToolCall => ["http_fetch", input],
    ),
  );
  const seen = resultsSeenBy(model);
  cases.forEach(([, answer], index) => {
    const [banner, ...rest] = (seen[index] ?? "").split("\n\n");
    expect(banner).toContain("外部网络");
    expect(rest.join("\n\n").replace(/\n\n\[完整工具输出.*/, "")).toBe(answer);
  });
  expect(seen.slice(cases.length)).toEqual(refused.map(([, answer]) => answer));
  expect(asked).toContainEqual({ url: "/order", method: "POST", type: "application/json", body: '{"件":1}' });
  expect(asked.map(({ url }) => url).filter((url) => url.startsWith("/reader/"))).toEqual([
    "/reader/https://203.0.113.7/guide?a=1",
    "/reader/https://203.0.113.7/guide",
    "/reader/https://203.0.113.7/paid",
  ]);
});

test("when the browser of the tabs dies, the model hears that, and the next search works", async () => {
  engines.results = [report];
  for (const place of ["www.bing.com/search", "www.google.com/search"]) engines.instead(place, () => {});
  const chat = new ChatClient(host, model);
  const search: ToolCall = ["web_search", { query: "pumps", scene: "global" }];
  const broken = turnOf(chat, model, search);
  await expect.poll(() => engines.requests.length).toBe(2);
  await crashViewProcesses(host, "browser");
  const reason = "搜索页面在读完之前被关闭或停止，可以重试";
  expect((await broken)[0]?.text).toContain(`：Google: ${reason}；Bing 国际版: ${reason}`);
  engines.reset();
  expect((await turnOf(chat, model, search))[0]?.text).toContain("来源：Google + Bing 国际版");
});
