import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, test, vi } from "vitest";
import { TestSite } from "../browser/support/TestSite.ts";
import { accessibilityFaults } from "../support/accessibility.ts";
import { settle, TestWindow } from "./support/TestWindow.ts";

let site: TestSite;
let desk: TestWindow;
/** The same server as another site, whose frames get a process of their own. */
let otherOrigin: string;

beforeAll(async () => {
  [site, desk] = await Promise.all([TestSite.start(), TestWindow.open()]);
  otherOrigin = site.origin.replace("127.0.0.1", "localhost");
});
afterAll(async () => {
  await desk.close();
  await site.stop();
});

const question = () => desk.page.getByRole("alertdialog");
const answer = (name: string) => question().getByRole("button", { name }).click();

test("an input method composes in the page, with its candidates at the caret of a frame of another site", async () => {
  site.page(
    "/field",
    `<input style="position:absolute;left:30px;top:40px;width:200px;height:30px;border:0;padding:0;font:20px sans-serif" value="报价"
      oninput="say(event.isComposing + ' ' + value)">`,
  );
  const view = await desk.show(
    site.page(
      "/outer",
      `<iframe src="${otherOrigin}/field" style="position:absolute;left:100px;top:120px;border:0"></iframe>`,
    ),
  );
  view.setZoom(1.5);
  const keyboard = desk.page.getByRole("textbox", { name: "网页" });
  const caret = async () => {
    await desk.page.mouse.click(desk.bounds.x + 300 * 1.5, desk.bounds.y + 175 * 1.5);
    const { x = 0, y = 0, height = 0 } = (await keyboard.boundingBox()) ?? {};
    return [x - desk.bounds.x, y + height / 2 - desk.bounds.y].map((value) => Math.round(value / 1.5));
  };
  await expect.poll(caret, { interval: 600 }).toEqual([170, 175]);

  const system = await desk.page.context().newCDPSession(desk.page);
  await system.send("Input.imeSetComposition", { text: "dan", selectionStart: 3, selectionEnd: 3 });
  await expect.poll(() => site.said.at(-1)).toBe("true 报价dan");
  await system.send("Input.insertText", { text: "单" });
  await expect.poll(() => site.said.at(-1)).toMatch(/ 报价单$/);
  await system.send("Input.insertText", { text: "。" });
  await expect.poll(() => site.said.at(-1)).toBe("false 报价单。");
  expect(await keyboard.inputValue()).toBe("");
});

test("a file that is picked, dropped or pasted reaches the page", async () => {
  const file = join(desk.folder, "装箱单.txt");
  writeFileSync(file, "20 cartons");
  const view = await desk.show(
    site.page(
      "/upload",
      `<script>const take = async ([file]) => { document.title = event.type + " " + file.name + " " + await file.text() }</script>
       <body onpaste="take(event.clipboardData.files)"><input type="file" accept=".txt" onchange="take(files)">
       <p ondragover="return false" ondrop="take(event.dataTransfer.files); return false">drop</p>`,
    ),
  );
  const [chooser] = await Promise.all([
    desk.page.waitForEvent("filechooser"),
    desk.click(view, "input", { delay: 1 }),
  ]);
  expect(await chooser.element().getAttribute("accept")).toBe(".txt");
  await chooser.setFiles(file);
  await expect.poll(() => view.title).toBe("change 装箱单.txt 20 cartons");
  // An upload would break off with its page.
  expect(view.hasUserEntries).toBe(true);

  const system = await desk.page.context().newCDPSession(desk.page);
  const [x, y] = await desk.pointOf(view, "p");
  for (const type of ["dragEnter", "dragOver", "drop"] as const) {
    await system.send("Input.dispatchDragEvent", {
      type,
      x,
      y,
      data: { items: [], files: [file], dragOperationsMask: 1 },
    });
  }
  await expect.poll(() => view.title).toBe("drop 装箱单.txt 20 cartons");

  await desk.page.evaluate(async () => {
    const canvas = new OffscreenCanvas(2, 2);
    canvas.getContext("2d");
    await navigator.clipboard.write([new ClipboardItem({ "image/png": await canvas.convertToBlob() })]);
  });
  await desk.click(view, "p");
  await desk.page.keyboard.press("ControlOrMeta+v");
  await expect.poll(() => view.title).toMatch(/^paste image\.png .PNG/);
});

test("what is pasted goes to the frame with the keyboard, and to no other", async () => {
  site.page(
    "/part",
    `<body onpaste="say('paste' + location.search)"><input style="width:100%;height:130px" oninput="say(value)" onfocus="say('focus')">`,
  );
  const frames = ["advert", "form", "banner"].map(
    (name) => `<iframe id="${name}" width="200" src="${otherOrigin}/part?${name}"></iframe>`,
  );
  const view = await desk.show(site.page("/parts", `<body onpaste="say('paste?top')">${frames.join("")}`));
  await desk.page.evaluate(() => navigator.clipboard.writeText("PO-2291"));
  await expect
    .poll(() => desk.click(view, "#form").then(() => site.said), { interval: 600 })
    .toContain("focus");
  await desk.page.keyboard.press("ControlOrMeta+v");
  await expect.poll(() => site.said).toEqual(expect.arrayContaining(["PO-2291", "paste?form"]));
  expect(site.said.filter((text) => text.startsWith("paste"))).toEqual(["paste?form"]);
});

test("a page writes the clipboard by the user's hand alone", async () => {
  const clipboard = () => desk.page.evaluate(() => navigator.clipboard.readText());
  await desk.page.evaluate(() => navigator.clipboard.writeText("mine"));
  const view = await desk.show(site.clickable("/copy", `onclick="navigator.clipboard.writeText('IBAN')"`));
  await view.evaluate("navigator.clipboard.writeText('theirs')");
  await view.load(`${site.origin}/blue`);
  await expect.poll(() => desk.colourOnStage()).toBe("blue");
  expect(await clipboard()).toBe("mine");
  await view.load(`${site.origin}/copy`);
  await settle(view);
  await desk.click(view, "a");
  await expect.poll(clipboard).toBe("IBAN");
});

describe("a page's dialog", () => {
  test.each([
    ["alert('已保存')", "确定", undefined],
    ["confirm('删除？')", "确定", true],
    ["confirm('删除？')", "取消", false],
    ["prompt('数量', '500')", "确定", "500"],
    ["prompt('数量', '500')", "取消", null],
  ])("%s names its site and is answered with %s", async (script, button, expected) => {
    const view = desk.stage.view?.title === "red" ? desk.stage.view : await desk.show(`${site.origin}/red`);
    const result = view.evaluate(script);
    await question()
      .getByRole("heading", { name: `${new URL(site.origin).host} 提示` })
      .waitFor();
    await answer(button);
    expect(await result).toBe(expected);
  });

  test("takes the keyboard from its page, but not from whoever types elsewhere", async () => {
    const view = await desk.show(`${site.origin}/red`);
    await desk.page.fill("#own", "");
    const elsewhere = view.evaluate("prompt('数量')");
    await question().waitFor();
    await desk.page.keyboard.type("hi");
    expect(await desk.page.inputValue("#own")).toBe("hi");
    await question().getByRole("textbox").press("Escape");
    expect(await elsewhere).toBeNull();
    const here = view.evaluate("prompt('数量', '1')");
    await question().waitFor();
    await desk.page.keyboard.type("42\n");
    expect(await here).toBe("42");
  });

  test("holds up no page that nobody watches", async () => {
    const view = await desk.show(`${site.origin}/red`);
    const open = view.evaluate("confirm('删除？')");
    await question().waitFor();
    desk.stage.hide();
    expect([await open, await view.evaluate("confirm('删除？')")]).toEqual([false, false]);
    desk.stage.show(view);
    const interrupted = view.evaluate("confirm('删除？')");
    await question().waitFor();
    view.unattended = true;
    expect(await interrupted).toBe(false);
    expect(await view.evaluate("onbeforeunload = () => true; confirm('删除？')")).toBe(false);
    await view.load(`${site.origin}/blue`);
    expect(await question().count()).toBe(0);
  });

  test("about leaving keeps the page, or lets it go", async () => {
    const view = await desk.show(`${site.origin}/red`);
    await view.evaluate("void (onbeforeunload = () => true)");
    const stayed = view.load(`${site.origin}/blue`).catch((error) => error.code);
    await answer("留在此页");
    expect([await stayed, view.url]).toEqual(["ERR_ABORTED", `${site.origin}/red`]);
    await expect.poll(() => view.isLoading).toBe(false);
    await settle(view);
    await Promise.all([view.load(`${site.origin}/blue`), answer("离开")]);
    expect(view.title).toBe("blue");
  });

  test("for a password signs in, or shows the refusal", async () => {
    const url = site.serve("/private", (response) => {
      const known = response.req.headers.authorization === `Basic ${btoa("wang:s3cret")}`;
      response.writeHead(known ? 200 : 401, {
        "WWW-Authenticate": 'Basic realm="ERP"',
        "Content-Type": "text/html",
      });
      response.end(`<title>${known ? "inside" : "refused"}</title>`);
    });
    const view = await desk.show(`${site.origin}/red`);
    await Promise.all([view.load(url), answer("取消")]);
    expect(view.title).toBe("refused");
    const picture = view.evaluate(
      `new Promise((onerror) => Object.assign(new Image(), { onerror: () => onerror("refused"), src: "/private" }))`,
    );
    expect((await Promise.all([picture, answer("取消")]))[0]).toBe("refused");
    const loading = view.load(url);
    await question().getByLabel("用户名").fill("wang");
    await question().getByLabel("密码").fill("s3cret");
    expect(await accessibilityFaults(desk.page, "tavo-layers")).toEqual([]);
    await answer("登录");
    await loading;
    expect(view.title).toBe("inside");
  });
});

test("the location is given only after a yes, and to that site only", async () => {
  const asked: string[] = [];
  const stop = desk.views.handlePermissions(async ({ view, origin, permission }) => {
    asked.push(`${origin} ${permission}`);
    return (await view.askPermission(origin, permission)) ?? false;
  });
  const locate = `new Promise((resolve) => navigator.geolocation.getCurrentPosition(({ coords }) => resolve(coords.latitude), (error) => resolve(error.code)))`;
  const REFUSED = 1;
  const view = await desk.show(`${site.origin}/red`);
  await view.withSession(async (session) => {
    await session.send("Emulation.setGeolocationOverride", { latitude: 36, longitude: 120, accuracy: 1 });
    expect((await Promise.all([view.evaluate(locate), answer("拒绝")]))[0]).toBe(REFUSED);
    expect((await Promise.all([view.evaluate(locate), answer("允许")]))[0]).toBe(36);

    site.page("/tracker", `<script>${locate}.then((found) => say("tracker " + found))</script>`);
    await view.load(site.page("/host", `<iframe src="${otherOrigin}/tracker"></iframe>`));
    await expect.poll(() => site.said).toContain(`tracker ${REFUSED}`);
    await view.load(`${otherOrigin}/red`);
    expect((await Promise.all([view.evaluate(locate), answer("拒绝")]))[0]).toBe(REFUSED);
  });
  expect(asked).toEqual([site.origin, site.origin, otherOrigin].map((origin) => `${origin} location`));
  stop();
});

test("a stage never shows the view before, and shows its own again after the window's page was reloaded", async () => {
  const red = await desk.show(site.page("/blinking", `<body style="background:red"><progress></progress>`));
  await expect.poll(() => desk.colourOnStage()).toBe("red");
  const silent = desk.views.createView();
  silent.load(`${site.origin}/silent`).catch(() => {});
  for (let turn = 0; turn < 5; turn++) {
    desk.stage.show(red);
    await expect.poll(() => desk.colourOnStage()).toBe("red");
    desk.stage.show(silent);
    await desk.window.evaluate("0");
    for (let look = 0; look < 5; look++) expect(await desk.colourOnStage()).not.toBe("red");
  }
  silent.close();
  desk.stage.show(red);
  await Promise.all([desk.page.waitForEvent("load"), desk.page.evaluate(() => location.reload())]);
  await expect.poll(() => desk.colourOnStage()).toBe("red");
});

test("a view that takes another's place gets the keyboard only when it is given to it", async () => {
  await desk.click(await desk.show(`${site.origin}/red`), "body");
  const next = desk.views.createView();
  await next.load(site.page("/next", `<body onkeydown="say('typed ' + event.key)">`));
  desk.stage.show(next);
  await desk.window.evaluate("0");
  await desk.page.keyboard.press("a");
  desk.stage.focus();
  await desk.page.getByRole("textbox", { name: "网页" }).and(desk.page.locator(":focus")).waitFor();
  await desk.page.keyboard.press("b");
  await expect.poll(() => site.said.filter((text) => text.startsWith("typed"))).toEqual(["typed b"]);
});

test("a child frame has its own channels, can read nothing of its window, and stays inside it", async () => {
  writeFileSync(join(desk.pagesFolder, "menu.html"), "<button>menu</button>");
  const giveToken = vi.fn(() => ({ apiToken: "secret" }));
  desk.window.handle("get:config", giveToken);
  const frame = desk.window.createFrame({
    origin: "https://menu.test.localhost",
    path: "/menu.html",
    script: desk.bridge,
    title: "菜单",
  });
  frame.handle("window:has-tray", () => "the frame's");
  frame.refuseOthersWith((channel) => `Rejected ${channel}`);
  frame.setBounds({ x: 5000, y: -20, width: 200, height: 100 });
  await frame.loaded;
  const attempts = `Promise.allSettled([
    __TAVOAGENT_WINDOW_CHROME__.hasTray(), __TAVOAGENT_CONFIG_LOADER__.load(), (async () => parent.document.title)(),
  ]).then((results) => results.map(({ value, reason }) => value ?? reason.message.slice(0, 19)))`;
  expect(await frame.evaluate(attempts)).toEqual([
    "the frame's",
    "Rejected get:config",
    "Failed to read a na",
  ]);
  await expect(desk.page.evaluate("__TAVOAGENT_WINDOW_CHROME__.hasTray()")).rejects.toThrow("No handler");
  expect(giveToken).not.toHaveBeenCalled();

  await desk.page.focus("#own");
  frame.show({ focus: true });
  await expect.poll(() => frame.evaluate("document.hasFocus()")).toBe(true);
  const element = desk.page.getByTitle("菜单");
  expect(await element.boundingBox()).toMatchObject({
    x: (await desk.page.evaluate(() => innerWidth)) - 200,
    y: 0,
  });
  await Promise.all([new Promise<void>((blurred) => frame.blurred.on(blurred)), desk.page.click("#own")]);

  await Promise.all([desk.page.waitForEvent("load"), desk.page.evaluate(() => location.reload())]);
  await element.contentFrame().getByRole("button").waitFor();
  await expect.poll(() => frame.evaluate("__TAVOAGENT_WINDOW_CHROME__.hasTray()")).toBe("the frame's");
  frame.close();
  await element.waitFor({ state: "detached" });
});

test("a view's developer tools open once, show its page, and close with it", async () => {
  const view = await desk.show(site.page("/inspected", `<p id="quotation-table">`));
  const context = desk.page.context();
  const [tools] = await Promise.all([
    context.waitForEvent("page"),
    view.openDevTools(desk.window),
    view.openDevTools(desk.window),
  ]);
  // They are a large program of their own: a busy machine is long about them.
  await tools.getByText("quotation-table").first().waitFor();
  expect(context.pages()).toHaveLength(2);
  await Promise.all([tools.waitForEvent("close"), view.close()]);
});
