// The agent and the user at work in one browser at the same time.
import { setTimeout as delay } from "node:timers/promises";
import { afterAll, afterEach, expect, test } from "vitest";
import { ChatClient } from "../support/ChatClient.ts";
import { until } from "../support/TestHost.ts";
import { type BrowserAction, BrowserAgent } from "./support/BrowserAgent.ts";
import { startScene } from "./support/startScene.ts";

const { site, model, host, panel, stopStandIns } = await startScene(
  ["Shopping", "Letters", "Offers", "Forms", "Crowd"],
  {
    TAVOAGENT_AGENT_BROWSER: "",
  },
);
afterEach(() => expect(model.refusals).toEqual([]));
afterAll(() => host.dispose().then(stopStandIns));

/** In the conversation whose workbench the user has open. */
async function startAgent(conversation: string): Promise<BrowserAgent> {
  await panel.openIn(conversation);
  site.said.length = 0;
  return BrowserAgent.start(
    Object.assign(new ChatClient(host, model), { conversationId: conversation }),
    model,
  );
}

const button = (text: string, action = "say(textContent)") => `<button onclick="${action}">${text}</button>`;
const urlOnScreen = async () => {
  const { tabs, activeTabId } = await panel.ask("getState");
  return tabs.find(({ id }) => id === activeTabId)?.url;
};
const tabAt = async (url: string) =>
  (await panel.ask("getState")).tabs.find((tab) => tab.url === url)?.id ?? "";

test("the agent works on in its own tab, whichever the user has turned to, and says so when it is closed", async () => {
  const shop = site.page(
    "/shop",
    `<title>Shop</title>${button("Add to cart")}<a href="/green" target="_blank">`,
  );
  const orders = site.page("/orders", `<title>Orders</title>${button("Cancel order 7001")}`);
  const agent = await startAgent("Shopping");
  await agent.act({ action: "open", url: orders });
  await agent.act({ action: "snapshot" });
  await agent.act({ action: "tab_new", url: shop });
  const [, ref] = /\[ref=(e\d+)\]/.exec(JSON.stringify(await agent.act({ action: "snapshot" }))) ?? [];
  expect(await urlOnScreen()).toBe(shop);
  await panel.ask("activateTab", await tabAt(orders));

  expect(await agent.act({ action: "click", ref })).toMatchObject({ success: true });
  await until(() => site.said.length > 0);
  // A page that it opens belongs to it, too.
  await agent.act({ action: "click", selector: "a" });
  expect(await agent.act({ action: "get_title" })).toMatchObject({ data: "green" });
  await agent.act({ action: "tab_close" });
  expect(await agent.act({ action: "get_title" })).toMatchObject({ data: "Shop" });
  expect(await urlOnScreen()).toBe(orders);

  await panel.ask("closeTab", await tabAt(shop));
  expect(await agent.act({ action: "click", selector: "button" })).toMatchObject({
    success: false,
    error: expect.stringContaining("正在使用的标签已被关闭"),
  });
  await agent.act({ action: "tab_switch", tab: await tabAt(orders) });
  expect(await agent.act({ action: "click", ref })).toMatchObject({ success: false });
  expect(site.said).toEqual(["Add to cart"]);
  await agent.finish();
});

test("a page in which the user has written stays, whatever the agent wants of its tab", async () => {
  const leaveQuestion = "onbeforeunload = (event) => event.preventDefault()";
  const mail = site.page(
    "/mail",
    `<title>Mail</title><a href="/red">Inbox</a>
    <textarea autocomplete="off" style="position: fixed; inset: 100px 0 0"></textarea><script>document.querySelector("textarea").oninput = () => { ${leaveQuestion} }</script>`,
  );
  const agent = await startAgent("Letters");
  await agent.act({ action: "open", url: `${site.origin}/blue` });
  await agent.act({ action: "open", url: mail });
  await agent.act({ action: "type", selector: "textarea", text: "Dear Anna, " });
  // What it has typed itself does not hold it.
  expect(await agent.act({ action: "reload" })).toMatchObject({ success: true });
  await agent.act({ action: "wait_for_load" });
  await panel.shows("other");
  await panel.clickPage();
  await panel.page.keyboard.type("hello");
  const text = { action: "eval", script: "document.querySelector('textarea').value" };
  await expect.poll(async () => (await agent.act(text)).data).toBe("hello");

  for (const action of ["back", "reload", "tab_close"]) {
    expect(await agent.act({ action })).toMatchObject({
      success: false,
      error: expect.stringContaining("用户"),
    });
  }
  const click = await agent.act({ action: "click", selector: "a" });
  expect(click.dialogs).toEqual([{ kind: "leave", answer: "留在页面" }]);
  expect(await agent.act(text)).toMatchObject({ data: "hello" });
  expect(await agent.act({ action: "open", url: `${site.origin}/green` })).toMatchObject({
    data: { title: "green", note: expect.stringContaining("保留该页面") },
  });
  expect(await urlOnScreen()).toBe(mail);
  await agent.finish();
});

test("a question of the agent's page is answered and told; one of another page is the user's", async () => {
  const rfq = site.page("/rfq", `<title>RFQ</title>${button("Send", "say(confirm('Send RFQ?'))")}`);
  const order = site.clickable("/order", `onclick="say(confirm('Really order?'))"`);
  const { promise: decided, resolve: decide } = Promise.withResolvers<void>();
  site.serve("/decision", (response) => void decided.then(() => response.end()));
  const agent = await startAgent("Offers");
  await agent.act({ action: "open", url: rfq });
  expect(await agent.act({ action: "click", selector: "button" })).toMatchObject({
    success: true,
    dialogs: [{ kind: "confirm", message: "Send RFQ?", answer: "取消" }],
  });
  await panel.ask("createTab", order);
  const waiting = agent.act({ action: "eval", script: "fetch('/decision').then(() => 1)" });
  await until(() => site.requests.includes("/decision"));
  await panel.shows("red");
  await panel.clickPage();
  await panel.page.getByRole("button", { name: "OK" }).click();
  await until(() => site.said.includes("true"));
  decide();
  await waiting;
  expect(site.said).toEqual(["false", "true"]);
  await agent.finish();
});

test("what follows a submit, a key, a link or a step back reads the page that comes of it", async () => {
  site.serve("/late", (response) => {
    void delay(300).then(() => response.setHeader("Content-Type", "text/html").end("arrived"));
  });
  const url = site.page(
    "/rfq-form",
    `<form action="/late"><input><button>Go</button></form><a href="/late">Go</a>`,
  );
  const agent = await startAgent("Forms");
  const read = async (...actions: BrowserAction[]) => {
    const { results } = JSON.parse(await agent.call({ actions: [...actions, { action: "read" }] }));
    return results.at(-1).data;
  };
  for (const way of [
    { action: "press", key: "Enter", selector: "input" },
    { action: "click", selector: "button" },
    { action: "click", selector: "a" },
  ]) {
    expect(await read({ action: "open", url }, way), JSON.stringify(way)).toBe("arrived");
  }
  expect(await read({ action: "open", url }, { action: "back" })).toBe("arrived");
  await agent.finish();
});

test("a link that finds no room for its tab says so to whoever has clicked it", async () => {
  const agent = await startAgent("Crowd");
  const url = site.clickable("/crowded", 'href="/green" target="_blank"');
  const openTabs = (count: number) =>
    Promise.all(Array.from({ length: count }, () => panel.ask("createTab", undefined, "Crowd")));
  // No more than can load at once.
  for (const count of [6, 6, 6, 1]) await openTabs(count);
  await panel.go(url);
  await panel.shows("red");
  await panel.clickPage();
  await panel.page.getByText("A chat can have 20 browser tabs").waitFor();
  expect(await agent.act({ action: "click", selector: "a" })).toMatchObject({
    success: false,
    error: "每个对话最多打开 20 个浏览器标签，请先关闭一些",
  });
  await agent.finish();
});
