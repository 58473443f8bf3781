// The bookkeeping of the workbenches, with pages that load when the test says so. Real pages: e2e/browser/.
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { LoadError } from "../../../desktop/views/LoadError.ts";
import type { View, ViewStage } from "../../../desktop/views/View.ts";
import type { AppWindow } from "../../../desktop/window/AppWindow.ts";
import type { BrowserPanelSnapshot } from "../../../shared/browserPanel.ts";
import { Signal } from "../../../shared/Signal.ts";
import { BrowserDownloadManager } from "../sites/BrowserDownloadManager.ts";
import { type BrowserPanelController, createBrowserPanelController } from "./BrowserPanelController.ts";

const MINUTE = 60_000;

/**
 * A page whose address holds "silent" never arrives; into one that holds "form" the agent has typed something, into one
 * that holds "letter" the user. What is in a "draft" he has not sent yet. The site "plain" has no encryption.
 */
class Page {
  /**
   * The address and title stay empty until `load` gets that far, so a page that never arrives can
   * be told from one that has.
   */
  url = "";
  title = "";
  isLoading = false;
  isLeaving = false;
  isClosed = false;
  hasEntries = false;
  hasUserEntries = false;
  loadStarted = new Signal();
  changed = new Signal();
  iconChanged = new Signal();
  loadFailed = new Signal();
  crashed = new Signal();
  windowRequested = new Signal<{ url: string; byHand: boolean }>();
  used = new Signal();
  dialogAnswered = new Signal();

  /**
   * How a load ends depends on words in the address. An https address at "plain" rejects and
   * leaves the page as it was, "silent" hangs before the new address is taken over, and
   * "unfinished" hangs after it, with title and flags already set.
   */
  async load(url: string): Promise<void> {
    if (url.startsWith("https://plain.")) throw new LoadError("ERR_CONNECTION_REFUSED", url);
    this.isLeaving = true;
    if (url.includes("silent")) await new Promise(() => {});
    this.isLeaving = false;
    this.url = url;
    this.hasUserEntries = url.includes("letter");
    this.hasEntries = url.includes("form") || this.hasUserEntries;
    this.title = URL.parse(url)?.pathname.slice(1) ?? "";
    if (url.includes("unfinished")) await new Promise(() => {});
  }
  /**
   * Looks for "draft", independently of `hasUserEntries`: `letter` sets the flag but holds nothing
   * unsent, while `draft-letter0` has both. The answer takes a turn of the event loop, so its
   * effects have to be waited for.
   */
  async holdsUserEntries(): Promise<boolean> {
    await setImmediate();
    return this.url.includes("draft");
  }
  async askToLeave(): Promise<boolean> {
    return true;
  }
  close(): void {
    // A closed page stays in `pages`, so an index such as `pages[3]` counts all pages made since
    // `start`.
    this.isClosed = true;
  }
}

let folder: string;
let pages: Page[];
let shown: View | undefined;
let panel: BrowserPanelController;

function start(): void {
  pages = [];
  shown = undefined;
  const stage: ViewStage = {
    // A getter, because `shown` goes on changing after the stage has been built.
    get view() {
      return shown;
    },
    show: (view) => {
      shown = view;
    },
    hide: () => {
      shown = undefined;
    },
    setBounds() {},
    focus() {},
  };
  // In `createView`, `push` returns the new length, so one less is the index of the page just
  // added. The casts are there because `Page` and the window object implement just a part of the
  // real types.
  panel = createBrowserPanelController({
    window: { show: async () => {} } as unknown as AppWindow,
    dataDirectory: folder,
    views: { createView: () => pages[pages.push(new Page()) - 1] as unknown as View, stageIn: () => stage },
    downloads: new BrowserDownloadManager({
      downloadsFolder: async () => folder,
      choosePath: async () => undefined,
    }),
  });
}

/**
 * Acts as quitting and starting again on the same folder. The old controller is disposed of before
 * the file is written, or its last save could overwrite `file`. A string is written as it is,
 * which allows broken JSON. Without an argument, the new controller finds what the old one saved.
 */
async function restart(file?: unknown): Promise<void> {
  await panel.dispose();
  if (file !== undefined) writeFileSync(stateFile(), typeof file === "string" ? file : JSON.stringify(file));
  start();
}

/**
 * Computed on each call, since `folder` is a new one for each test.
 */
const stateFile = () => join(folder, "browser", "panel-state.json");
const savedConversations = () => JSON.parse(readFileSync(stateFile(), "utf8")).conversations;
const site = (name: string) => `https://site.test/${name}`;
/**
 * The tiny `lastAccessTime` makes a saved tab look long unused, which matters where old tabs are
 * removed.
 */
const savedTab = (id: string, url = site(id)) => ({ id, url, title: id, lastAccessTime: 7 });
/**
 * Writes the rail as one string in its order, with the active tab in brackets: `one [a.txt] two`.
 */
const rail = ({ workbenchTabs, activeWorkbenchTabId }: BrowserPanelSnapshot) =>
  workbenchTabs.map(({ id, title }) => (id === activeWorkbenchTabId ? `[${title}]` : title)).join(" ");
/**
 * A page that has not arrived yet appears here as an empty string.
 */
const live = () => pages.filter((page) => !page.isClosed).map((page) => page.title);

/**
 * Waits for the page to load, so a name with `silent` or `unfinished` would hang here. The new tab
 * is selected too, which makes `activeTabId` its id.
 */
async function open(name: string, conversationId = "a"): Promise<string> {
  return (await panel.createTab(site(name), conversationId)).activeTabId as string;
}

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), "tavo-panel-"));
  // `restart` writes the state file directly, and `writeFileSync` makes no folders.
  mkdirSync(join(folder, "browser"));
  start();
  await panel.switchSession("a");
  await panel.show();
});
afterEach(async () => {
  // Runs after a failed test too, so a faked clock does not carry over into the next one. The
  // panel goes before the folder, because it may still write its state there.
  vi.useRealTimers();
  await panel.dispose();
  rmSync(folder, { recursive: true, maxRetries: 5 });
});

test("whenever a snapshot goes out, the page on screen is that of its selected tab, or none", async () => {
  const first = await open("one");
  const mismatches: string[] = [];
  panel.onSnapshot(({ conversationId, tabs, activeTabId }) => {
    const url = tabs.find(({ id }) => id === activeTabId)?.url;
    // A page that has not arrived has an empty address and is passed over. Mismatches are
    // collected and checked later, so that the result does not depend on what the signal does with
    // a listener that throws.
    if (conversationId === "a" && shown?.url && shown.url !== url)
      mismatches.push(`${shown.url} under ${url}`);
  });
  // The last `false` returns without waiting for the load, which for this page would take forever.
  await panel.createTab(site("silent"), "a", true, false);
  await panel.activateTab(first);
  await panel.createTab(site("behind"), "a", false);
  await open("other", "b");
  expect(mismatches).toEqual([]);

  await panel.activateTab(first);
  expect(shown?.url).toBe(site("one"));
  // While an overlay covers the panel, selecting a tab must not bring its page back on screen. The
  // page returns when the overlay goes.
  panel.setOverlayActive(true);
  await panel.activateTab(first);
  expect(shown).toBeUndefined();
  panel.setOverlayActive(false);
  expect(shown?.url).toBe(site("one"));
  await panel.openFile("/work/a.txt");
  expect(shown).toBeUndefined();
});

test("a link that the user opens while the agent is at work makes no tab of the agent's", async () => {
  // Emits the request from the newest page, as if the user had clicked there. The event gives
  // nothing to await, hence the polling.
  const follow = (name: string) => {
    pages.at(-1)?.windowRequested.emit({ url: site(name), byHand: true });
    return expect.poll(live).toContain(name);
  };
  await open("orders");
  panel.setAgentStatus({ busy: true, toolName: "browser_action" }, "a");
  await follow("order-7");
  await panel.createTab(site("shop"), "a", true, true, { focus: false });
  await follow("lamp");
  const { tabs } = panel.getSessionSnapshot("a");
  // Both links were opened by hand while the agent was busy, so neither fact decides. What counts
  // is the opener: `order-7` came from the user's tab, `lamp` from the agent's `shop`.
  expect(tabs.filter(({ isAgents }) => isAgents).map(({ title }) => title)).toEqual(["shop", "lamp"]);
});

test("a site without encryption is found where nobody has asked for any", async () => {
  const addressAfter = async (typed: string) => (await panel.createTab(typed, "a")).tabs.at(-1)?.url;
  // Without a scheme, the refusal of https leads to http. An address typed with https keeps it,
  // even though its load fails.
  expect(await addressAfter("plain.test/shop")).toBe("http://plain.test/shop");
  expect(await addressAfter("https://plain.test/shop")).toBe("https://plain.test/shop");
  const tab = await open("one");
  await panel.navigate(tab, "plain.test", "a");
  expect(pages.at(-1)?.url).toBe("http://plain.test");
});

test("closing a browser tab selects the last of the rail, closing another tab the next one", async () => {
  const first = await open("one");
  const { activeWorkbenchTabId: file } = await panel.openFile("/work/a.txt");
  await open("two");
  await panel.openAuxChat("side", "chat");
  // The id `side` is taken already, so this adds no second chat and leaves the title as it was.
  await panel.openAuxChat("side", "renamed");
  // The path is another spelling of the same file, so its tab is selected again instead of a
  // second one being made.
  expect(rail(await panel.openFile("/work/../work/a.txt"))).toBe("one [a.txt] two chat");
  expect(rail(await panel.closeWorkbenchTab(file as string))).toBe("one [two] chat");
  expect(shown?.url).toBe(site("two"));
  await panel.activateTab(first);
  // `two` is the neighbour of `one`, but after a browser tab the last of the rail is selected,
  // here the chat.
  expect(rail(await panel.closeTab(first))).toBe("two [chat]");
});

test("who turns to a tab and closes another one at once is back at the first, whatever he was asked", async () => {
  const [, two, draft] = [await open("one"), await open("two"), await open("draft")];
  await open("three");
  // The draft has to be the selected tab when both calls start. Closing it would by itself select
  // `three`, the last of the rail, so the result shows that the user's turn to `two` wins.
  await panel.activateTab(draft);
  // As a host gets them that was held up for a moment.
  const [, closed] = await Promise.all([panel.activateTab(two), panel.closeTab(draft)]);
  expect(rail(closed)).toBe("one [two] three");
});

test("an explorer keeps its state within bounds, and is named after what it shows", async () => {
  const id = (await panel.openFileExplorer("/work/quotes")).activeWorkbenchTabId as string;
  const folders = Array.from({ length: 400 }, (_, index) => `/f${index}`);
  const update = async (state: object) => (await panel.updateProjectExplorer(id, state)).workbenchTabs[0];
  // The number 5 is dropped and the second `/f0` merged with the first, so exactly `/f0` to
  // `/f299` remain. Cutting before merging would lose `/f299`.
  expect(
    await update({
      selectedFilePath: "/work/quotes/q1.xlsx",
      expandedDirectoryPaths: ["/f0", 5, ...folders],
      filterQuery: "x".repeat(200),
      treeWidth: 9000,
    }),
  ).toMatchObject({
    title: "q1.xlsx",
    explorerState: {
      expandedDirectoryPaths: folders.slice(0, 300),
      filterQuery: "x".repeat(160),
      treeWidth: 480,
    },
  });
  // NaN is no width, so the earlier one stays, and so does the selection, which this update does
  // not mention.
  expect(await update({ treeWidth: Number.NaN })).toMatchObject({
    title: "q1.xlsx",
    explorerState: { treeWidth: 480 },
  });
  // Null clears the selection, and the title falls back to the name of the root folder.
  expect(await update({ selectedFilePath: null })).toMatchObject({ title: "quotes" });
  expect(rail(await panel.openFileExplorer("/work/quotes"))).toBe("[quotes]");
  await expect(panel.updateProjectExplorer("file:none", {})).rejects.toThrow("项目标签不存在");
});

test("the ninth page takes the place of the one unused longest, of a half-filled form last and of the user's letters never; a refused tab leaves no trace", async () => {
  const held = await open("held", "b");
  // Holds are counted: after two acquisitions and one release the page is still in use and must
  // not be unloaded.
  panel.acquireTab(held);
  panel.acquireTab(held);
  panel.releaseTab(held);
  const letters = Array.from({ length: 9 }, (_, index) => `letter${index}`);
  for (const letter of letters) await open(letter, "b");
  await open("form", "b");
  await panel.createTab(site("unfinished"), "b", false, false);
  await open("visible");
  const openSilent = () => panel.createTab(site("silent"), "b", false, false);
  // The letters do not count towards the eight. `held`, `form`, `unfinished` and `visible` make
  // four, and four silent pages fill the rest. The fifth pushes out `unfinished`, although `form`
  // has been unused for longer.
  for (let count = 0; count < 5; count++) await openSilent();
  expect(live().filter(Boolean)).toEqual(["held", ...letters, "form", "visible"]);
  // Pages still on their way to an address count as in use, so now the half-filled form has to go.
  // After that, `held`, `visible` and six silent pages take up all eight places.
  await openSilent();
  expect(live().filter(Boolean)).toEqual(["held", ...letters, "visible"]);

  const before = await panel.openFile("/work/a.txt", "b");
  await expect(open("refused", "b")).rejects.toThrow("全局浏览器标签上限为 8，当前标签均在使用中");
  // The snapshot includes the revision, which grows with each one sent. A refused tab must
  // therefore not even cause a snapshot in between.
  expect(panel.getSessionSnapshot("b")).toEqual(before);
});

test("idle pages are unloaded and their tabs removed after a week; tabs that never loaded stay", async () => {
  await restart({ version: 5, conversations: { a: { tabs: [savedTab("lazy")] } } });
  // Just the date and the intervals are faked, so promises and other timers still run by
  // themselves.
  vi.useFakeTimers({ toFake: ["Date", "setInterval", "clearInterval"] });
  await panel.switchSession("a");
  await open("idle");
  await open("form");
  await open("visible");
  await panel.show();
  // The two steps, to 9 and then 11 minutes, enclose the moment at which an idle page is unloaded.
  // Its tab stays in the rail.
  vi.advanceTimersByTime(9 * MINUTE);
  expect(live()).toEqual(["idle", "form", "visible"]);
  vi.advanceTimersByTime(2 * MINUTE);
  expect(live()).toEqual(["form", "visible"]);
  expect(rail(panel.getSnapshot())).toBe("lazy idle form [visible]");

  // Out of sight for long, as under the settings.
  panel.setOverlayActive(true);
  vi.advanceTimersByTime(2 * MINUTE);
  panel.setOverlayActive(false);
  // The first three pages were `idle`, `form` and `visible`. A fourth means that the covered page
  // was unloaded as well, and loaded anew for its tab when the overlay went.
  expect(shown).toBe(pages[3]);
  vi.advanceTimersByTime(7 * 24 * 60 * MINUTE);
  // `lazy` stays in spite of its old access time, because it has not been loaded since the start.
  expect(rail(panel.getSnapshot())).toBe("lazy form [visible]");
});

test("beyond the limit, a page that the user has written in goes once nothing unsent is left there", async () => {
  vi.useFakeTimers({ toFake: ["Date", "setInterval", "clearInterval"] });
  const drafts = Array.from({ length: 8 }, (_, index) => `draft-letter${index}`);
  for (const name of ["letter", "another-letter", ...drafts, "visible"]) await open(name);
  vi.advanceTimersByTime(11 * MINUTE);
  // The two pages without "draft" go, the others stay although they exceed the limit. Polling is
  // needed because `holdsUserEntries` answers later.
  await expect.poll(live).toEqual([...drafts, "visible"]);
});

test("of too many unloaded tabs the oldest go", async () => {
  vi.useFakeTimers({ toFake: ["Date", "setInterval", "clearInterval"] });
  for (let count = 0; count < 210; count++) {
    await open(`t${count}`, `c${Math.floor(count / 20)}`);
    // One millisecond apart, the tabs have distinct access times, so which are the oldest is
    // certain.
    vi.advanceTimersByTime(1);
  }
  vi.advanceTimersByTime(MINUTE);
  // With 8 of 210 tabs loaded, 202 are unloaded. The two oldest go, `t0` and `t1`, which leaves
  // 200.
  expect(rail(panel.getSessionSnapshot("c0"))).toMatch(/^t2 t3 /);
  // `c1` still has its 20 tabs, `t20` to `t39`, so this is refused by the limit for one
  // conversation, not by that for pages.
  await expect(open("one more", "c1")).rejects.toMatchObject({ maxTabs: 20 });
});

test("a saved workbench comes back without pages, less what cannot be used; the others stay as they were", async () => {
  const untouched = { tabs: "from a later program", more: [1] };
  const explorerState = { selectedFilePath: "/work/q.xlsx", filterQuery: "q", treeWidth: 400 };
  const a = {
    visible: true,
    activeWorkbenchTabId: "browser:two",
    tabOrder: ["file:f", "aux:gone", "browser:two", "browser:bad"],
    tabs: [savedTab("one"), savedTab("bad", "file:///etc/passwd"), null, savedTab("two"), savedTab("one")],
    files: [{ id: "f", filePath: "/work", isExplorer: true, explorerState }],
  };
  await restart({ version: 3, conversations: { a, untouched } });
  const restored = await panel.prepareSession("a");
  // `aux:gone` and `browser:bad` name nothing usable and drop out of the order, the repeated `one`
  // counts once, and as `tabOrder` lacks it, it goes to the end.
  expect(rail(restored)).toBe("q.xlsx [two] one");
  expect(restored.tabs[0]).toMatchObject({ ...savedTab("one"), discarded: true });
  expect(restored.workbenchTabs[0]).toMatchObject({ explorerState: { ...explorerState, treeWidth: 200 } });
  expect(pages).toEqual([]);
  await panel.openAuxChat("side", "chat", "a");
  await restart();
  // The unused conversation has a shape that this program cannot read, and still has to survive
  // the rewriting of the file.
  expect(savedConversations().untouched).toEqual(untouched);
  // The chat was active but is not saved, so the first tab of the rail becomes the active one.
  expect(rail(await panel.prepareSession("a"))).toBe("[q.xlsx] two one");
});

test("the tabs of the first layout go to one conversation alone", async () => {
  await restart({ version: 1, tabs: [savedTab("old")], activeTabId: "old" });
  // A start in which no conversation is used must not lose the old tabs either.
  await restart();
  expect(rail(await panel.prepareSession("a"))).toBe("[old]");
  expect(rail(await panel.prepareSession("b"))).toBe("");
});

test.each([
  '{"version":5,"conversations":{"a"',
  '{"version":6,"conversations":{}}',
  '{"version":1,"tabs":3}',
  "null",
])("the state file %s is kept aside before it is replaced", async (text) => {
  await restart(text);
  await open("new");
  await restart();
  const copies = readdirSync(join(folder, "browser")).filter((name) => name.includes("damaged"));
  // Exactly one copy, with its text unchanged: the second start finds a good file and sets nothing
  // aside.
  expect(copies.map((name) => readFileSync(join(folder, "browser", name), "utf8"))).toEqual([text]);
  expect(Object.keys(savedConversations())).toEqual(["a"]);
});

test("a workbench moves to a new id, but never over another one, and ends with its conversation", async () => {
  await restart({ version: 5, conversations: { saved: { tabs: [savedTab("kept")] } } });
  await panel.switchSession("draft");
  await open("mine", "draft");
  expect(await panel.migrateSession("draft", "b")).toMatchObject({
    tabs: [{ conversationId: "b", title: "mine" }],
  });
  expect(panel.isForegroundSession("b")).toBe(true);
  // `saved` has a workbench in the file that has not been restored yet. That is enough to keep `b`
  // from replacing it.
  await panel.migrateSession("b", "saved");
  expect(rail(await panel.prepareSession("saved"))).toBe("[kept]");

  await panel.closeSession("b");
  // The page of `mine` stayed with `b` after the refused move, so it closes with that
  // conversation.
  expect(live()).toEqual([]);
  await restart();
  expect(Object.keys(savedConversations())).toEqual(["saved"]);
});

test("the automation program's tabs are matched by address, then title, then which is active", async () => {
  for (const name of ["same", "same", "other"]) await open(name);
  const ids = () => panel.getSnapshot().tabs.map(({ agentTabId }) => agentTabId);
  const offered = [
    { tabId: "renamed", url: site("same"), title: "else", active: true },
    { tabId: "fits", url: site("same"), title: "same", active: false },
    { tabId: "foreign", url: site("foreign"), active: false },
  ];
  panel.reconcileAgentTabs(offered, "a");
  // The first tab takes `fits` for its title, though `renamed` is active. For the second,
  // `renamed` is the one left with the address, so its other title does not matter. `other` finds
  // no address.
  expect(ids()).toEqual(["fits", "renamed", undefined]);
  panel.reconcileAgentTabs(
    [{ tabId: "better", url: site("same"), title: "same", active: true }, ...offered],
    "a",
  );
  // `better` would win a fresh match, but ids already assigned are kept as long as they are
  // offered.
  expect(ids()).toEqual(["fits", "renamed", undefined]);
  await panel.activateAgentTab("renamed", "a");
  expect(panel.filteredAgentTabs("a").map(({ active }) => active)).toEqual([false, true]);
  await expect(panel.activateAgentTab("foreign", "a")).rejects.toThrow("未受 TavoAgent 管理");
});

test("a notice reaches the panel at once, and goes as soon as it is cleared", () => {
  const notices: (string | undefined)[] = [];
  panel.onSnapshot(({ error }) => notices.push(error));
  for (const notice of [undefined, "No browser", "No browser", undefined]) panel.setError(notice);
  // Four calls make two snapshots: clearing an absent notice and repeating the same one send
  // nothing.
  expect(notices).toEqual(["No browser", undefined]);
});
