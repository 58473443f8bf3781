/*
 * Drives the browser tabs of a headless program from end to end: navigation, switching, dialogs,
 * downloads, permissions, unsent text and crashes. One scene, started before the tests, serves
 * them all, so they share its site, model, panel and view browser and run in the order written.
 * The first must stay first, since it expects that the view browser has not started. The third
 * goes on in a conversation that the second has used. Test pages are told apart by their colour on
 * screen, and the tabs by the text of the rail.
 */
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { accessibilityFaults } from "../support/accessibility.ts";
import { freePort } from "../support/freePort.ts";
import { reload, until } from "../support/TestHost.ts";
import { COLOUR_ON_SCREEN } from "./support/PanelDriver.ts";
import { startScene } from "./support/startScene.ts";
import { TestSite } from "./support/TestSite.ts";
import { crashViewProcesses, livePages, viewBrowserEndpoint } from "./support/viewBrowser.ts";

/**
 * Tests find their conversations by these titles. None opens a workbench in Closed; the second
 * test passes through it to see that no page stays on screen there.
 */
const { programs, site, model, host, panel, stopStandIns } = await startScene([
  "Alpha",
  "Beta",
  "Closed",
  "Failures",
  "Popups",
  "Downloads",
  "Location",
  "Exports",
  "Letters",
  "Doomed",
]);
// The host goes first, so the program has ended before the site, the model and the system programs
// it uses are taken away.
afterAll(() => host.dispose().then(stopStandIns));

const at = (path: string) => site.origin + path;
/**
 * Compares the tabs as one line of titles with the selected one in brackets, such as "link
 * [green]". It polls because titles and selection arrive after the action, so its result must be
 * awaited.
 */
const railIs = (titles: string) => expect.poll(() => panel.rail()).toBe(titles);
const failure = () => panel.area.getByRole("alert");

/**
 * Queues the model's answer before sending, so that it is there when the request comes. The answer
 * should be new to the conversation, or the last wait would be met by an older message.
 */
async function say(text: string, answer: string): Promise<void> {
  model.play([answer]);
  await panel.page.locator(".composer-editor").fill(text);
  await panel.page.locator(".composer-editor").press("Enter");
  await panel.page.locator(".message-list").getByText(answer).waitFor();
}

test("the tabs of the welcome page go to the conversation that begins there", async () => {
  await panel.button("Open the workbench").waitFor();
  // Starting the program must not start the view browser; the list is empty as long as its port
  // file is missing.
  expect(viewBrowserEndpoint(host)).toEqual([]);
  await panel.open();
  await panel.go(at("/red?welcome"));
  await panel.shows("red");
  // The site knows no encryption.
  await panel.go(at("/blue?welcome").replace("http://", ""));
  await panel.shows("blue");
  // This first message turns the welcome page into a conversation, and the open tab has to move
  // along with it.
  await say("Look at this", "I see it.");
  await panel.button("Back").click();
  // Red is the page before blue in the same tab, so this shows that the tab's history has moved
  // too, not just its current address.
  await panel.shows("red");
  expect(await accessibilityFaults(panel.page, ".workbench-sheet")).toEqual([]);

  // The next welcome page begins without the tabs that left with the conversation.
  await panel.button("New chat").click();
  await panel.button("Open the workbench").waitFor();
  await panel.shows("none");
});

// Beta holds a blue page, Alpha a red, a silent and a green one. The silent one gives the
// switching a tab without a colour of its own.
test("a page never shows under another tab's address, however fast the user switches", async () => {
  await panel.openIn("Beta");
  await panel.go(at("/blue"));
  await panel.shows("blue");
  await panel.openIn("Alpha");
  await panel.go(at("/red"));
  await panel.goInNewTab(at("/silent"));
  await panel.goInNewTab(at("/green"));
  await panel.shows("green");

  // Runs inside the panel's page, because a round trip for each click would be too slow to catch a
  // wrong frame. Five rounds of 13 steps leave 0, 1, 2, 5 and 0 frames between clicks; rounds with
  // 0 take no look but pile up switches for those that follow. Each look joins the colour on
  // screen with the last part of the address, as in "red under red", and the set keeps each
  // different sight once.
  const seen: string[] = await panel.page.evaluate(`(async () => {
    const seen = new Set();
    const named = (selector, text) => [...document.querySelectorAll(selector)].find((each) => each.textContent.includes(text));
    const look = () => {
      const address = document.querySelector(".browser-address input")?.value.split("/").pop();
      seen.add(${COLOUR_ON_SCREEN} + " under " + address);
    };
    const steps = ["red", "green", "127.0", "Beta", "Alpha", "red", "Closed", "Beta", "Alpha", "green", "Beta", "Closed", "Alpha"];
    for (const frames of [0, 1, 2, 5, 0]) {
      for (const step of steps) {
        (named("[role=tab]", step) ?? named("nav li > button:first-child, nav li button", step))?.click();
        await new Promise((next) => setTimeout(next));
        for (let frame = 0; frame < frames; frame++) look(await new Promise(requestAnimationFrame));
      }
    }
    return [...seen];
  })()`);
  // Allowed are an empty area, a colour under its own name, and "other under silent". The \2
  // refers to the inner group, so "blue under red" is left over and appears in the failure
  // message.
  expect(seen.filter((sight) => !/^(none .*|(\w+) under \2|other under silent)$/.test(sight))).toEqual([]);

  // Away and back at once: the panel never shows another workbench, and still gets its page again.
  await panel.tab("red").click();
  await panel.shows("red");
  // The buttons come in the order of the navigation, so Alpha has to stand above Beta there. Both
  // clicks happen in one evaluation to keep them as close as possible.
  await panel.page
    .getByRole("navigation")
    .getByRole("button", { name: /^(Alpha|Beta)/ })
    .evaluateAll(async ([alpha, beta]: HTMLElement[]) => {
      beta?.click();
      // Gives the first click a task of its own, so that the panel really begins to leave before
      // it is called back.
      await new Promise((next) => setTimeout(next));
      alpha?.click();
    });
  await panel.shows("red");
});

test("the page steps aside for the settings and an approval, and stays under menus and toasts; it is back after a reload", async () => {
  const { page } = panel;
  await panel.turnTo("Beta");
  // The 300 ms leave time to open the settings before the page puts its question.
  await panel.go(site.clickable("/order", `onclick="setTimeout(() => say(prompt('Quantity?')), 300)"`));
  await panel.shows("red");
  await panel.clickPage();
  await panel.button("Settings").click();
  await panel.shows("none");
  await panel.button("Close").click();
  // What the page has asked meanwhile still waits for its answer.
  await page.getByLabel("Quantity?").fill("500");
  await page.keyboard.press("Enter");
  // The page passes on what prompt returned, so the answer has reached the script and not just
  // closed the dialog.
  await until(() => site.said.includes("500"));
  await panel.go(at("/blue"));
  await panel.shows("blue");

  // The tool call is queued ahead of the closing words that say adds, so the turn stops for
  // approval first and ends with them after the denial.
  model.play([{ toolCall: "bash", arguments: { command: "rm -rf old" } }]);
  // Not awaited here: the answer comes after the dialog is settled, and waiting now would block
  // the click that settles it.
  const denied = say("Clean up", "As you wish.");
  await page.getByRole("alertdialog").waitFor();
  await panel.shows("none");
  // The dialog takes no answer in its first moments.
  await until(async () => {
    // Works on whatever buttons exist at that moment and does nothing if there are none, so a
    // dialog that closes between two attempts does no harm.
    await page.getByRole("button", { name: "Deny" }).evaluateAll((all: HTMLElement[]) => all[0]?.click());
    return (await page.getByRole("alertdialog").count()) === 0;
  });
  await denied;
  await panel.shows("blue");

  await panel.go("file:///etc/passwd");
  const toast = page.getByText("The browser can't open addresses that begin with “file:”.");
  await toast.waitFor();
  // Lays a 40 pixel square with each layer's z-index on the corner of the page area and asks what
  // lies at its centre, 20 pixels in. True means that nothing, the page included, covers that
  // layer.
  const isOnTop = await page.evaluate(`(() => {
    const { x, y } = document.querySelector("[data-page-area]").getBoundingClientRect();
    return ["menu", "toast"].map((layer) => {
      const probe = document.body.appendChild(document.createElement("div"));
      probe.style = "position: fixed; width: 40px; height: 40px; left: " + x + "px; top: " + y + "px; z-index: var(--tavo-layer-" + layer + ")";
      const hit = document.elementFromPoint(x + 20, y + 20);
      probe.remove();
      return hit === probe;
    });
  })()`);
  expect(isOnTop).toEqual([true, true]);
  await panel.shows("blue");

  // The reload happens while the settings hide the page, so the page must come back without their
  // being closed.
  await panel.button("Settings").click();
  await panel.shows("none");
  await reload(page);
  await panel.turnTo("Beta");
  await panel.shows("blue");
});

test("a link to a new window and a script that opens one each give one tab and one request; one that nobody has asked for stays behind", async () => {
  await panel.openIn("Popups");
  await panel.go(site.clickable("/link", 'href="/green?linked" target="_blank"'));
  await panel.shows("red");
  await panel.clickPage();
  // The brackets show that the new tab is selected when the user's own click has opened it.
  await railIs("link [green]");
  // The message sent 50 ms after window.open proves that the opening page still runs its script.
  await panel.goInNewTab(
    site.clickable("/opener", `onclick="window.open('/blue?opened'); setTimeout(() => say('alive'), 50)"`),
  );
  await panel.shows("red");
  await panel.clickPage();
  await railIs("link green opener [blue]");
  await panel.shows("blue");
  await until(() => site.said.includes("alive"));
  // A count of 2 would mean that the address was loaded once by the page's request and again by
  // the new tab.
  expect([site.timesAsked("/green?linked"), site.timesAsked("/blue?opened")]).toEqual([1, 1]);

  // This script opens its window while the page loads, without a click. The tab is added at the
  // end, but shop stays selected and red stays on screen.
  const advertising = "<body style='background: red'><script>open('/green?advertised')</script>";
  await panel.goInNewTab(site.page("/shop", `<title>shop</title>${advertising}`));
  await railIs("link green opener blue [shop] green");
  await panel.shows("red");
});

// Bound to Linux because the file dialog is checked through calls to zenity.
test.runIf(process.platform === "linux")(
  "a download is saved where the user chooses, or leaves no file",
  async () => {
    // The attachment header makes the answer a download instead of a page.
    site.serve("/prices", (response) => {
      response
        .writeHead(200, { "Content-Disposition": 'attachment; filename="prices.csv"' })
        .end("bolt,0.12");
    });
    await panel.openIn("Downloads");
    await panel.go(site.clickable("/catalogue", 'href="/prices" target="_blank"'));
    await panel.shows("red");
    await panel.clickPage();
    // No file has been named to the chooser yet; that happens further down, before the second
    // click.
    await until(() => programs.calls("zenity").length === 1);
    expect(programs.calls("zenity")[0]).toMatch(/--title=保存下载文件 .*prices\.csv$/);
    // The link asks for a new window, but a download must not leave an empty tab behind.
    await railIs("[catalogue]");

    const chosen = join(programs.folder, "报价.csv");
    programs.choose(chosen);
    await panel.shows("red");
    await panel.clickPage();
    // A missing file gives false and a half-written one gives other text, so the poll ends with
    // the complete content.
    await expect.poll(() => existsSync(chosen) && readFileSync(chosen, "utf8")).toBe("bolt,0.12");
    // Looks for files in folders whose path contains "download" in any case, and passes over paths
    // with Default or Service in them. The folder counts, not the file's own name.
    const leftovers = () =>
      readdirSync(host.home, { recursive: true, withFileTypes: true }).filter(
        (entry) =>
          entry.isFile() && /download/i.test(entry.parentPath) && !/Default|Service/.test(entry.parentPath),
      );
    await expect.poll(leftovers).toEqual([]);
  },
);

test.runIf(process.platform === "linux")(
  "a page's own export is saved, it says where to print, and the question about leaving it has the keyboard",
  async () => {
    const chosen = join(programs.folder, "export.csv");
    programs.choose(chosen);
    // The data exists just in the page, with no server to ask for it and no header to name the
    // file.
    const export_ = "location = window.URL.createObjectURL(new Blob(['bolt,0.12'], { type: 'text/csv' }))";
    await panel.openIn("Exports");
    await panel.go(site.clickable("/export", `onclick="${export_}"`));
    await panel.shows("red");
    await panel.clickPage();
    await expect.poll(() => existsSync(chosen) && readFileSync(chosen, "utf8")).toBe("bolt,0.12");

    // The handler is set by a click because browsers put the question about leaving only after the
    // user has acted on the page.
    const change = "onbeforeunload = (event) => event.preventDefault(); say('changed')";
    await panel.go(site.clickable("/unsaved", `onclick="${change}"`));
    await railIs("[unsaved]");
    await panel.shows("red");
    await panel.clickPage();
    // A busy page gets the click late, and has no question until then.
    await until(() => site.said.includes("changed"));
    await panel.button("Back").click();
    const question = panel.page.getByRole("alertdialog");
    // Waits for the Leave button that also has the focus. The Enter that follows goes to whatever
    // holds the keyboard, so without this it could reach the web page instead.
    await question.getByRole("button", { name: "Leave" }).and(panel.page.locator(":focus")).waitFor();
    await panel.page.keyboard.press("Enter");
    await railIs("[export]");

    await panel.go(site.clickable("/print", 'onclick="print()"'));
    await railIs("[print]");
    await panel.shows("red");
    await panel.clickPage();
    await question.getByText("default browser").waitFor();
    // Names no button, which works because the message has a single one; a second would make the
    // click fail.
    await question.getByRole("button").click();
  },
);

test("the location is given only after a yes, and to that site only", async () => {
  // A machine without a network has no position to give: what counts is whether the page may have it.
  const ask = `const tell = async () => {
      const { state } = await navigator.permissions.query({ name: 'geolocation' });
      say(state === 'granted' ? 'allowed' : 'denied');
    };
    navigator.geolocation.getCurrentPosition(tell, tell, { timeout: 1 })`;
  // A second server has an origin of its own, so the yes given to the first site must not count
  // for it. It is not part of the scene, hence the finally that stops it.
  const other = await TestSite.start();
  try {
    await panel.openIn("Location");
    for (const [each, answer, outcome] of [
      [site, "Allow", "allowed"],
      [other, "Don't allow", "denied"],
    ] as const) {
      // Counts the expected outcome for this site alone: 0 before the user answers, 1 after, and 2
      // when the page is clicked again.
      const heard = () => each.said.filter((text) => text === outcome).length;
      await panel.goInNewTab(each.clickable("/where", `onclick="${ask}"`));
      // Both rounds use a red page titled where. Waiting for the selected tab keeps the colour
      // check from being met before that tab has come forward.
      await panel.page.getByRole("tab", { name: "where", selected: true }).waitFor();
      await panel.shows("red");
      await panel.clickPage();
      const question = panel.page.locator("tavo-layers form");
      // The host includes the port, which is what tells the two sites apart.
      await question.getByText(new URL(each.origin).host).waitFor();
      expect(heard()).toBe(0);
      // Without exact, the name Allow would also match "Don't allow", since names are compared as
      // parts and without regard to case.
      await question.getByRole("button", { name: answer, exact: true }).click();
      await until(() => heard() === 1);
      // He is not asked again.
      await panel.clickPage();
      await until(() => heard() === 2);
    }
  } finally {
    await other.stop();
  }
});

test("closing a tab, or quitting, asks before something goes that the user has written there and not sent", async () => {
  // A middle click closes a tab without selecting it first.
  const close = (title: string) => panel.tab(title).click({ button: "middle" });
  const answer = (name: string) => panel.page.getByRole("alertdialog").getByRole("button", { name }).click();
  // Opens a page that is one large text field, so that a click anywhere on it gives the field the
  // keyboard, and then types. The optional handler lets a page treat a key as sending.
  const write = async (title: string, text: string, onkeydown = "") => {
    const field = `<textarea style="position: fixed; inset: 0" onkeydown="${onkeydown}"></textarea>`;
    await panel.go(site.page(`/${title}`, `<title>${title}</title>${field}`));
    await railIs(`[${title}]`);
    await panel.shows("other");
    await panel.clickPage();
    await panel.page.keyboard.type(text);
  };
  await panel.openIn("Letters");
  // The line break at the end presses Enter: the page reports "Hello", empties the field and
  // cancels the key. Nothing unsent remains, so closing must not ask.
  await write("chat", "Hello\n", "if (event.key === 'Enter') { say(value); value = ''; return false }");
  await until(() => site.said.includes("Hello"));
  await panel.goInNewTab(at("/green"));
  await close("chat");
  await railIs("[green]");

  // What stays in a search field has been sent off, also with its button.
  const search = `<form onsubmit="say(this[0].value); return false"><input style="position: fixed; inset: 0; width: 100%; height: 100%"><button>Search</button></form>`;
  await panel.go(site.page("/search", `<title>search</title>${search}`));
  await railIs("[search]");
  await panel.shows("other");
  await panel.clickPage();
  await panel.page.keyboard.type("lamps");
  // Tab moves from the field to the button and Space presses it. The form reports the text but
  // keeps it in the field, so a filled field alone must not lead to a question.
  for (const key of ["Tab", "Space"]) await panel.page.keyboard.press(key);
  await until(() => site.said.includes("lamps"));
  await panel.goInNewTab(at("/green"));
  await close("search");
  await railIs("[green]");

  // The browser brings back a text with its page.
  const field = `<textarea style="position: fixed; inset: 0"></textarea>`;
  site.serve("/inquiry", (response) => {
    response.writeHead(200, { "Content-Type": "text/html" }).end(`<title>inquiry</title>${field}`);
  });
  // Asks the program itself whether pages hold unsent work. For this tab the answer goes from true
  // to false on leaving the page, and to true again on coming back.
  const holdsWords = () => panel.page.evaluate("__TAVOAGENT_BROWSER__.holdsUnfinishedWork()");
  await panel.go(at("/inquiry"));
  await railIs("[inquiry]");
  await panel.shows("other");
  await panel.clickPage();
  await panel.page.keyboard.type("500 lamps");
  await expect.poll(holdsWords).toBe(true);
  await panel.go(at("/green"));
  await expect.poll(holdsWords).toBe(false);
  await panel.button("Back").click();
  await expect.poll(holdsWords).toBe(true);

  await write("letter", "Dear Anna");
  await panel.goInNewTab(at("/blue"));
  await panel.goInNewTab(at("/green"));
  await panel.tab("blue").click();
  // The letter is not the selected tab here, so the question has to bring it forward.
  await close("letter");
  // He sees what it is about.
  await railIs("[letter] blue green");
  await answer("Stay");
  // Two requests to quit in quick succession must end in one question: the answer below needs
  // exactly one Cancel button.
  await panel.button("Quit TavoAgent").dblclick();
  await panel.page.getByText("Web pages hold something that you have not sent").waitFor();
  await answer("Cancel");
  await panel.tab("blue").click();
  await close("letter");
  // After a yes the tab goes together with its text, and the tab selected before stays so.
  await answer("Leave");
  await railIs("[blue] green");
});

test("deleting a conversation ends its pages", async () => {
  await panel.openIn("Doomed");
  // The query marks the address, so it can be told from other green pages in the list and in the
  // state file.
  await panel.go(at("/green?doomed"));
  await panel.shows("green");
  await panel.conversation("Doomed").click({ button: "right" });
  await panel.page.getByRole("menuitem", { name: "Delete" }).click();
  // Asks the view browser rather than the rail, since a page could live on without a tab.
  await expect
    .poll(async () => (await livePages(host)).map(({ url }) => url))
    .not.toContain(at("/green?doomed"));
  const stateFile = join(host.dataDirectory, "browser", "panel-state.json");
  // The saved state must forget the address too, or a later start could bring it back. It is
  // polled because the file may be written after the page has ended.
  await expect.poll(() => readFileSync(stateFile, "utf8")).not.toContain("doomed");
});

test("each failure stands in its tab, stop and reload work, and the chat goes on", async () => {
  await panel.openIn("Failures");
  await panel.go(at("/silent?first"));
  // The request must have arrived before loading is stopped; then the count of 2 after Reload
  // proves a second request.
  await until(() => site.timesAsked("/silent?first") === 1);
  await panel.button("Stop loading").click();
  await panel.button("Reload").click();
  await until(() => site.timesAsked("/silent?first") === 2);

  // A port that was just found free has no listener, so the connection is refused at once.
  await panel.go(`http://127.0.0.1:${await freePort()}`);
  await failure().getByText("The server refused the connection.").waitFor();
  await panel.shows("none");
  await panel.go(at("/loop"));
  await failure().getByText("The page redirected too many times.").waitFor();
  // The failed tab keeps the address that was asked for, not one of the error display.
  expect((await panel.ask("getState")).tabs).toMatchObject([{ url: at("/loop"), title: "页面加载失败" }]);
  expect(await accessibilityFaults(panel.page, ".workbench-sheet")).toEqual([]);

  await panel.go(at("/green"));
  // First the processes that draw pages are killed, then the browser's main process. Reload must
  // bring green back each time, which the next round checks at its start and the line after the
  // loop checks for the last one.
  for (const kind of ["renderer", "browser"] as const) {
    await panel.shows("green");
    await crashViewProcesses(host, kind);
    await failure().getByText("The page has stopped").waitFor();
    await panel.shows("none");
    // The chat must answer while the page is down. The kind in the text keeps the second wait from
    // finding the first answer.
    await say("Still there?", `Yes, without a ${kind}.`);
    await failure().getByRole("button", { name: "Reload" }).click();
  }
  await panel.shows("green");
  await railIs("[green]");
});
