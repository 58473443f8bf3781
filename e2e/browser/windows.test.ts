// The menus, the chat overlay and the standalone window, and what none of them may do.
import type { Frame, Page } from "playwright-core";
import { afterAll, expect, test } from "vitest";
import { TestHost, until } from "../support/TestHost.ts";
import { PanelDriver } from "./support/PanelDriver.ts";
import { startScene } from "./support/startScene.ts";
import { livePages } from "./support/viewBrowser.ts";

const { programs, site, model, stopStandIns, ...scene } = await startScene([
  "Menus",
  "Adding",
  "Overlay",
  "Hostile",
]);
/**
 * Both are replaced when the last test restarts the program. The cleanup below reads host when it
 * runs, so it disposes of the one in use by then.
 */
let { host, panel } = scene;
afterAll(() => host.dispose().then(stopStandIns));

const at = (path: string) => site.origin + path;
/**
 * The menu is a frame of its own, so its entries are not found in the panel's page.
 */
const entry = (name: string) => panel.frame("menu").getByRole("menuitem", { name, exact: true });
const menuIsClosed = () => panel.page.locator('iframe[src^="https://menu."]').waitFor({ state: "detached" });
/**
 * Does not wait, and the cast hides a missing frame, so callers first wait for something inside
 * the frame.
 */
const frameOf = (kind: string) => panel.page.frames().find((frame) => frame.url().includes(kind)) as Frame;
/**
 * Encoding the address as JSON makes it a valid literal in the script, whatever quotes it holds. A
 * refusal by the program rejects the returned promise.
 */
const openStandalone = (url: string) =>
  panel.page.evaluate(`__TAVOAGENT_BROWSER_WINDOW__.open(${JSON.stringify(url)})`);

/**
 * Waits for a window whose address contains the given part. The empty listener matters: without
 * one, Playwright dismisses a page's dialogs by itself. As on returns the page, it can be handed
 * straight back.
 */
async function otherWindow(addressPart: string): Promise<Page> {
  const find = () =>
    panel.page
      .context()
      .pages()
      .find((page) => page.url().includes(addressPart));
  await until(find);
  return (find() as Page).on("dialog", () => {});
}

/** Calls channels past the page's bridge, as a script that had got into it could. Gives the host's answers. */
async function answersTo(page: Page | Frame, channels: string[]): Promise<string[]> {
  // Replaces Map's get for a while, so that the bridge finds a made-up pending call for each
  // negative id. The channel at place 0 gets id -1 and its answer goes to slot 0; id -3 leads to
  // slot 2. Answers may come in any order, so the filled slots are counted: one in slot 2 gives a
  // length of 3 but a single key. After the last one the real get is put back. An answer without a
  // message is noted as "answered".
  return page.evaluate(`new Promise((resolve) => {
    const channels = ${JSON.stringify(channels)};
    const answers = [];
    // The bridge asks each message whether it has a channel, and then reads its id.
    const get = Map.prototype.get;
    Map.prototype.get = function (id) {
      if (!(id < 0)) return get.call(this, id);
      const take = (answer) => {
        answers[-id - 1] = answer?.message ?? "answered";
        if (Object.keys(answers).length < channels.length) return;
        Map.prototype.get = get;
        resolve(answers);
      };
      return { resolve: take, reject: take };
    };
    channels.forEach((channel, place) => tavoDesktopCall(JSON.stringify({ id: -place - 1, channel, args: [] })));
  })`);
}

test("the toolbar's menu zooms, opens the developer tools and the default browser, and closes when it is left", async () => {
  await panel.openIn("Menus");
  // No page is open yet, so there is no address to hand over; the menu stays open and is closed by
  // Escape.
  await panel.button("More actions").click();
  await entry("Open in default browser").click();
  await panel.page.getByText("This page can't be opened in the default browser.").waitFor();
  await panel.frame("menu").locator("[role=menu]").press("Escape");
  await menuIsClosed();
  // The page reports its inner width on loading and at each change of size, which makes the zoom
  // measurable from outside.
  await panel.go(
    site.page("/size", "<body style='background: red' onresize='say(innerWidth)' onload='say(innerWidth)'>"),
  );
  await panel.shows("red");
  const width = Math.round((await panel.area.boundingBox())?.width ?? 0);
  await panel.button("More actions").click();
  for (const percent of ["110%", "120%"]) {
    await entry("Zoom in").click();
    await panel.frame("menu").getByText(percent).waitFor();
  }
  // Zoom shrinks the width that the page sees: an area of 600 pixels at 120% reports 500. The
  // tolerance absorbs rounding.
  await until(() => site.said.some((text) => Math.abs(Number(text) - width / 1.2) < 2));
  // A click on the web page counts as leaving the menu, just as Escape does.
  await panel.clickPage();
  await menuIsClosed();

  await panel.button("More actions").click();
  await panel.frame("menu").getByText("120%").waitFor();
  await panel.frame("menu").locator("[role=menu]:focus").waitFor();
  // As for a page that gets its place only now.
  await panel.ask("show");
  // The menu must have kept the keyboard although the page was shown again; otherwise the arrow
  // key would focus no entry.
  await panel.page.keyboard.press("ArrowDown");
  await panel.frame("menu").locator("[role=menuitem]:focus").waitFor();
  await panel.page.keyboard.press("Escape");
  await menuIsClosed();

  if (process.platform === "linux") {
    await panel.button("More actions").click();
    await entry("Open in default browser").click();
    // Exactly one call is expected, so the attempt without a page must not have started the
    // default browser either.
    await expect.poll(() => programs.calls("xdg-open")).toEqual([at("/size")]);
  }
  await panel.button("More actions").click();
  await entry("Developer tools").click();
  const tools = await otherWindow("devtools.localhost");
  // The address of the tools ends with the id of the page they inspect, which the debugging port
  // lists with its own address.
  const inspected = (await livePages(host)).find(({ id }) => tools.url().endsWith(id));
  expect(inspected?.url).toBe(at("/size"));
  await tools.close();
});

test("the add-tab menu opens a browser tab, one more explorer, and has the page begin a side chat", async () => {
  await panel.openIn("Adding");
  await panel.button("Open a new tab").click();
  await entry("Side chat").waitFor();
  // The conversation has no folder.
  expect(await panel.frame("menu").getByRole("menuitem").allInnerTexts()).toEqual(["Browser", "Side chat"]);
  await panel.page.keyboard.press("Escape");
  await menuIsClosed();
  // Opens the first explorer, so that the menu's entry has to add a second one instead of
  // returning to it.
  await panel.ask("openFileExplorer", host.home);
  // The closing 0 makes the evaluation return a plain number rather than whatever the subscription
  // gives back.
  await panel.page.evaluate(
    "__TAVOAGENT_BROWSER__.onNewAuxChatRequest((id) => { window.sideChatFor = id; }); 0",
  );
  for (const name of ["Project files", "Side chat", "Browser"]) {
    // Beyond the window's corner.
    await panel.ask("showAddTabMenu", 5000, 5000, host.home);
    await entry(name).click();
    await menuIsClosed();
  }
  const kinds = async () => (await panel.ask("getState")).workbenchTabs.map(({ type }) => type);
  // The first browser tab and the first file tab were there before the loop; its three entries add
  // file, aux and browser in the order chosen.
  await expect.poll(kinds).toEqual(["browser", "file", "file", "aux", "browser"]);
  expect(await panel.page.evaluate("window.sideChatFor")).toBe("Adding");
});

test("the overlay shows an answer as it streams; what is typed there starts a turn, or waits for its own", async () => {
  const overlay = panel.frame("overlay");
  const box = overlay.getByRole("textbox", { name: "Continue the conversation" });
  // Holds the first answer after "Freight is " until the test resolves it, so the streaming state
  // lasts as long as the checks need.
  const rest = Promise.withResolvers<void>();
  model.play(["Freight is ", rest.promise, "**USD 1,850**."], ["Booked."]);
  await panel.openIn("Overlay");
  await panel.go(at("/green"));
  await panel.button("Maximise the browser").click();
  await box.fill("What is the freight?");
  await box.press("Enter");
  await overlay.getByRole("region").getByText("Freight is").waitFor();
  await overlay.getByRole("status").getByText("Working", { exact: true }).first().waitFor();
  await panel.shows("green");

  await box.fill("Book it");
  await box.press("Enter");
  // The text is expected in the chat at once, though it is enough that it is attached there while
  // the browser is maximised.
  await panel.page.locator("main").getByText("Book it").waitFor({ state: "attached" });
  // One request means that the second message is waiting while the first turn still runs.
  expect(model.requests).toHaveLength(1);
  rest.resolve();
  await overlay.locator("header").getByText("Booked.").waitFor();
  // The message that waited must arrive in the second request, not merely appear in the chat.
  expect(JSON.stringify(model.requests[1]?.body)).toContain("Book it");

  // Shrunk, it leaves the page to the user.
  const size = () => panel.page.locator('iframe[src^="https://overlay."]').boundingBox();
  await overlay.getByRole("button", { name: "Collapse dialog" }).click();
  await expect.poll(async () => (await size())?.width).toBeLessThan(260);
  // The pointer is brought over the shrunken overlay before its restore button is used.
  await overlay.locator("main").hover();
  await overlay.getByRole("button", { name: "Restore dialog" }).click();
  await expect.poll(async () => (await size())?.width).toBeGreaterThan(500);
  await panel.button("Back beside the chat").click();
  await panel.page.locator('iframe[src^="https://overlay."]').waitFor({ state: "hidden" });
});

test("no page can call another's channels, read the token, or reach the API", async () => {
  await panel.openIn("Hostile");
  await panel.go(at("/blue"));
  await panel.shows("blue");
  const { port } = new URL(host.apiBase);
  // Two names for the same local server, as a rule for one would not cover the other by itself.
  const targets = [`127.0.0.1:${port}/api/v1/health`, `localhost:${port}/api/v1/health`];
  // With no-cors a fetch succeeds even if its answer can't be read, so "blocked" means that the
  // request itself failed. The set turns two equal results into one, and window properties that
  // carry the configuration's name would be appended after it.
  const attack = `Promise.all(${JSON.stringify(targets)}.map((target) =>
    fetch("http://" + target, { mode: "no-cors" }).then(() => target, () => "blocked")
  )).then((reached) => [...new Set(reached), ...Object.getOwnPropertyNames(window).filter((name) => /TAVOAGENT_CONFIG/.test(name))].join())`;
  await panel.go(
    site.page(
      "/hostile",
      `<script>${attack}.then((found) => say("found " + found + typeof tavoDesktopCall))</script>`,
    ),
  );
  // The expected text is "blocked" from the requests, no property names, and "undefined" as the
  // type of the bridge function.
  await expect.poll(() => site.said).toContain("found blockedundefined");
  // Typing the address as a user would must fail as well, not just a request from a script.
  await panel.go(`http://${targets[0]}`);
  await panel.area.getByRole("alert").waitFor();

  await panel.button("Maximise the browser").click();
  await panel.frame("overlay").getByRole("textbox").waitFor();
  await panel.button("More actions").click();
  await entry("Zoom in").waitFor();
  // Pairs each channel with the refusal expected from the host. Keys and values come in the same
  // order, so the answers can be compared place by place.
  const foreign = {
    "get:config": 'No handler for "get:config"',
    "browser-panel:close-session": "Rejected browser panel IPC from an unknown renderer",
    "browser-chat-overlay:update": "Rejected browser chat overlay update",
    "standalone-browser-window:open": "Rejected standalone browser request from an unknown renderer",
  };
  for (const frame of [frameOf("//menu."), frameOf("//overlay.")]) {
    expect(await answersTo(frame, Object.keys(foreign))).toEqual(Object.values(foreign));
    expect(await frame.evaluate(attack)).toBe("blocked");
    await expect(frame.evaluate("parent.__TAVOAGENT_CONFIG__")).rejects.toThrow("cross-origin");
  }
  // The menu's own channel is refused to the panel and to the overlay; the loop after it does the
  // same for the overlay's channel with the panel and the menu.
  for (const other of [panel.page, frameOf("//overlay.")]) {
    expect(await answersTo(other, ["browser-panel:toolbar-menu-action"])).toEqual([
      "Rejected browser toolbar menu action",
    ]);
  }
  for (const other of [panel.page, frameOf("//menu.")]) {
    expect(await answersTo(other, ["browser-chat-overlay:submit"])).toEqual([
      "Rejected browser chat overlay request",
    ]);
  }
  await panel.button("Back beside the chat").click();

  await openStandalone(at("/red"));
  const standalone = await otherWindow("browser-window");
  expect(await answersTo(standalone, Object.keys(foreign))).toEqual(Object.values(foreign));
  // The separation holds in the other direction too: the main page may not use a channel of the
  // standalone window.
  expect(await answersTo(panel.page, ["standalone-browser-panel:close-tab"])).toEqual([
    "Rejected standalone browser IPC from an unknown renderer",
  ]);
});

test("the standalone window opens an address once; closing it ends its tabs, and a quit keeps them", async () => {
  // Redirects to another address, so the tab ends up at one that differs from what was opened.
  const moved = site.serve("/moved", (response) => response.writeHead(301, { Location: "/blue?new" }).end());
  await expect(openStandalone("file:///etc/passwd")).rejects.toThrow("Tavo 独立浏览器仅支持 HTTP/HTTPS 地址");
  await openStandalone(at("/red"));
  // Three openings at once, two equal and one that differs by its fragment, must share one tab and
  // one request.
  await Promise.all([at("/green?A"), at("/green?A#top"), at("/green?A")].map(openStandalone));
  let standalone = new PanelDriver(await otherWindow("browser-window"));
  await standalone.shows("green");
  await openStandalone(moved);
  await standalone.shows("blue");
  await openStandalone(at("/green?a"));
  await openStandalone(moved);
  // The second moved returns to the blue tab, so the address first asked for is remembered despite
  // the redirect. The last green is a tab of its own because "?a" and "?A" differ in case.
  await expect.poll(() => standalone.rail()).toBe("red green [blue] green");
  expect([site.timesAsked("/green?A"), site.timesAsked("/moved")]).toEqual([1, 1]);

  // Registered before closing, because a close that runs the unload handlers returns without
  // waiting for the window to go.
  const closed = standalone.page.waitForEvent("close");
  await standalone.page.close({ runBeforeUnload: true });
  await closed;
  await openStandalone(at("/blue"));
  standalone = new PanelDriver(await otherWindow("browser-window"));
  // A lone blue tab proves that the four earlier ones ended with their window.
  await expect.poll(() => standalone.rail()).toBe("[blue]");

  await host.quit();
  // The same home folder gives the new program the saved state of the one that has quit.
  host = await TestHost.start({ window: "headless", home: host.home });
  panel = new PanelDriver(await host.page());
  await openStandalone(at("/red"));
  standalone = new PanelDriver(await otherWindow("browser-window"));
  await standalone.shows("red");
  // Blue was open at the quit and is back, with the newly opened red after it.
  await expect.poll(() => standalone.rail()).toBe("blue [red]");
});
