import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { TestHost, until } from "../support/TestHost.ts";
import { PanelDriver } from "./support/PanelDriver.ts";
import { TestSite } from "./support/TestSite.ts";

let site: TestSite;
let host: TestHost;
let panel: PanelDriver;

beforeAll(async () => {
  site = await TestSite.start();
  host = await TestHost.start({ window: "headless" });
  panel = await PanelDriver.withConversations(host, ["Alpha"]);
});
afterAll(async () => {
  await host.dispose();
  await site.stop();
});

const stateFile = () => join(host.dataDirectory, "browser", "panel-state.json");

async function startAgain(): Promise<void> {
  site.requests.length = 0;
  host = await TestHost.start({ window: "headless", home: host.home });
  panel = new PanelDriver(await host.page());
}

test("after a quit the rail and the logins are back, and only the tab on screen loads", async () => {
  const account = site.page(
    "/account",
    "<title>account</title><script>say('cookie:' + document.cookie)</script>",
  );
  await panel.openIn("Alpha");
  await panel.go(`${site.origin}/red`);
  await panel.goInNewTab(`${site.origin}/green`);
  await panel.shows("green");
  await panel.goInNewTab(
    site.page("/login", "<title>login</title><script>document.cookie = 'user=li; max-age=9999'</script>"),
  );
  await expect.poll(() => panel.rail()).toBe("red green [login]");
  await panel.ask("activateTab", (await panel.ask("getState")).tabs[1]?.id as string);
  expect(await host.quit()).toBe(0);

  await startAgain();
  await panel.turnTo("Alpha");
  await panel.shows("green");
  expect(await panel.rail()).toBe("red [green] login");
  expect(site.requests).toEqual(["/green"]);
  await panel.goInNewTab(account);
  await expect.poll(() => site.said).toEqual(["cookie:user=li"]);
});

test("the same after a crash", async () => {
  await panel.tab("account").waitFor();
  await panel.tab("red").click();
  await until(() => {
    const { tabs, activeTabId } = JSON.parse(readFileSync(stateFile(), "utf8")).conversations.Alpha;
    return tabs.length === 4 && activeTabId === tabs[0].id && tabs[0].title === "red";
  });
  await host.kill();
  await startAgain();
  await panel.turnTo("Alpha");
  await panel.shows("red");
  expect(await panel.rail()).toBe("[red] green login account");
  expect(site.requests).toEqual(["/red"]);
});

test("a broken state file does not stop the start, and is not lost", async () => {
  await host.quit();
  writeFileSync(stateFile(), '{"version":5,"conversations":{"Alpha":{"tabs":[{"id"');
  await startAgain();
  await panel.openIn("Alpha");
  await expect.poll(() => panel.rail()).toBe("[New tab]");
  await until(() =>
    readdirSync(join(host.dataDirectory, "browser")).some((name) => name.includes("damaged")),
  );
});
