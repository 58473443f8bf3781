/// <reference path="../../frontend/shell/globals.d.ts" />
import { rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { readUsageHistory } from "../../shared/api/conversations.ts";
import { accessibilityFaults } from "../support/accessibility.ts";
import { Reply } from "../support/cloud/StandIn.ts";
import { signIn } from "../support/cloud/signIn.ts";
import { reload, until } from "../support/TestHost.ts";
import { AccountWindow } from "./AccountWindow.ts";

/** What is counted by days must not have a midnight in its middle: here it is noon. */
const fromNoon = new Date().getUTCHours() - 12;
/**
 * The Etc/GMT zones carry the opposite sign of the usual offsets, so the difference goes in as it
 * is. At 17 UTC fromNoon is 5 and Etc/GMT+5 lies five hours behind, which is 12; at 3 UTC it is -9
 * and Etc/GMT-9 gives 12 as well.
 */
const app = new AccountWindow({ env: { TZ: `Etc/GMT${fromNoon < 0 ? "" : "+"}${fromNoon}` } });
const dialog = () => app.page.getByRole("dialog");

async function enterCode(code: string): Promise<void> {
  await dialog().getByRole("textbox").fill(code);
  await dialog().getByRole("textbox").press("Enter");
}

test("a guest sees the default advisor and can look another up; an account is bound by the right code", async () => {
  const { page, cloud } = app;
  // The code that came with the computer is of somebody who has left.
  const codeFile = join(app.host.home, ".tavo", "invite_code.txt");
  writeFileSync(codeFile, "X999");
  await app.press("Contact support");
  await app.sees("没有这位业务员");
  await enterCode("L200");
  await app.sees("xiaowen_li");
  // The file has to go before the reload, or the new page would find its code again and not fall
  // back to the default advisor.
  rmSync(codeFile);
  await reload(page);

  // Set after the reload, because a page load starts with a fresh window object.
  await page.evaluate(() => Object.assign(window.__TAVOAGENT_CONFIG__ ?? {}, { defaultAdvisor: "W100" }));
  await app.press("Contact support");
  await app.sees("Mr. 王");
  await enterCode("L200");
  await app.sees("xiaowen_li");
  expect(await accessibilityFaults(page, "[role=dialog]")).toEqual([]);
  await app.press("Close");

  const account = cloud.state.addAccount({ wallet: cloud.state.addWallet() });
  await signIn(page, account);
  cloud.account.disturb("/api/checkHavaEmployee", new Reply(502));
  // The failing answer is also held back, so that the loading state stands long enough to be seen;
  // without the hold it could be gone before the wait for it begins.
  const release = cloud.account.hold("/api/checkHavaEmployee");
  await page.evaluate(() => window.__tavoOpenCustomerService?.());
  await dialog().getByText("Loading…").waitFor();
  release();
  await app.sees("Network error");
  await app.press("Try again");
  await app.sees("Link Your Advisor");
  // Blanks are refused with the form's own alert, an unknown code with the service's words, and
  // the blanks around a right code are not stored.
  await enterCode("  ");
  await dialog().getByRole("alert").getByText("Enter the sales rep invite code").waitFor();
  await enterCode("X999");
  await app.sees("邀请码不存在");
  await enterCode(" L200 ");
  await app.sees("Ms. 李");
  expect(account.advisor).toBe("L200");
  await app.press("Close");
});

/**
 * The figures stand in separate elements, so innerText has line breaks between them; with those
 * made single spaces, one string can be compared.
 */
const shownFigures = async () => (await dialog().innerText()).replace(/\s+/g, " ");

/** Resolves once the host's history has arrived. */
async function openDashboard(): Promise<void> {
  const { page } = app;
  // The wait is set up before the clicks, since a request that finished earlier would be missed.
  const history = page.waitForEvent("requestfinished", (request) => request.url().includes("usage-history"));
  await app.press("Settings");
  await page.getByRole("navigation").getByRole("button", { name: "Usage" }).click();
  await history;
}

/**
 * Input is 100 + 150 and output 20 + 30, from two requests in the same chat.
 */
const FIRST_CHAT = "Total tokens 300 Input 250 Output 50 Requests 2 Cache hit rate 0% Active days 1 Chats 1";
/**
 * The third answer adds 200 input, 100 output and 300 from the cache, so the total is 450 + 150 +
 * 300 = 900. The hit rate is 300 of the 750 tokens that went in, cached or not, which is 40%.
 */
const BOTH_CHATS =
  "Total tokens 900 Input 450 Output 150 Cache read 300 Requests 3 Cache hit rate 40% Active days 1 Chats 1";

test("the dashboard has what the model server reported, also of a conversation that is deleted before it opens", async () => {
  const { page, host } = app;
  await app.converse("First answer", { input: 100, output: 20 });
  await app.converse("Second answer", { input: 150, output: 30 });
  await openDashboard();
  await expect.poll(shownFigures).toContain(FIRST_CHAT);
  await app.press("Close");

  await app.press("New chat");
  await app.chooseModel("hosted-fast", "hosted-smart");
  await app.converse("Third answer", { input: 200, output: 100, cacheRead: 300 });
  await page
    .getByRole("navigation")
    .getByRole("button", { name: "Hello" })
    .first()
    .click({ button: "right" });
  await page.getByRole("menuitem", { name: "Delete" }).click();
  // From here on the host's history knows nothing of the second chat, so its 600 tokens must come
  // from what the page has kept.
  await until(async () => !JSON.stringify(await host.call(readUsageHistory, {})).includes("hosted-smart"));
  await openDashboard();
  await expect.poll(shownFigures).toContain(BOTH_CHATS);
  await page.getByRole("radio", { name: "Month" }).click();
  // 200 + 100 + 300 = 600 of 900 tokens are 67%, the other 300 are 33%.
  await expect
    .poll(shownFigures)
    .toContain("hosted-smart 67% 600 · Requests: 1 hosted-fast 33% 300 · Requests: 2");
  expect(await accessibilityFaults(page, "[role=dialog]")).toEqual([]);
  await page.getByRole("figure", { name: "The past year" }).getByRole("img", { name: "900 tokens" }).hover();
  await page
    .getByRole("tooltip")
    .getByText(/: 900 tokens$/)
    .waitFor();
});

test("the figures are the same after a restart; without the page's own copy the host's history fills in", async () => {
  await app.restart();
  await openDashboard();
  await expect.poll(shownFigures).toContain(BOTH_CHATS);
  // Removed while the page goes away, since a page that still runs could store its copy again
  // before the reload.
  await app.page.evaluate(() =>
    addEventListener("pagehide", () => localStorage.removeItem("tavo-usage-stats")),
  );
  await reload(app.page);
  await openDashboard();
  // The deleted chat is missing now, because the host has just the conversation that still exists.
  await expect.poll(shownFigures).toContain(FIRST_CHAT);
});
