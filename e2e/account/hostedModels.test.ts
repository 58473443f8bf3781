import { expect, test } from "vitest";
import { accessibilityFaults } from "../support/accessibility.ts";
import type { CloudAccount, Wallet } from "../support/cloud/cloudState.ts";
import { Reply } from "../support/cloud/StandIn.ts";
import { submitPassword } from "../support/cloud/signIn.ts";
import { someCalls } from "../support/cloud/tokenService.ts";
import { holdTimers } from "../support/holdTimers.ts";
import { until } from "../support/TestHost.ts";
import { AccountWindow } from "./AccountWindow.ts";

const CONFIG = "/api/modelConfig/get";
const BALANCE = "/api/usage/token/";

const app = new AccountWindow();
let account: CloudAccount;

/**
 * The account is created without a wallet, so the cast holds only after the payment in the first
 * test.
 */
const wallet = () => account.wallet as Wallet;
const card = () => app.page.getByRole("region", { name: "Tavo model service" });
const checkout = () => app.page.getByRole("dialog", { name: "Activate or top up" });
const paymentPage = () => app.page.frameLocator("iframe[title='Payment page']");

async function openCheckout(): Promise<void> {
  await app.press("Top up");
  // The login name appears inside the frame, so this also waits until the payment page has loaded
  // for the right account.
  await paymentPage().getByText(account.loginName).waitFor();
}

test("checkout while signed out leads through the login to the payment, and the next run works", async () => {
  account = app.cloud.state.addAccount({ advisor: "W100" });
  await app.press("Settings");
  await app.press("Activate");
  await submitPassword(app.page, account);
  await paymentPage().getByRole("button", { name: "Pay" }).click();
  await app.sees("The model service is active");
  await checkout().waitFor({ state: "detached" });
  await card().getByText("¥72.00", { exact: true }).waitFor();
  // The account's advisor goes along to the payment page as webCode.
  expect(app.cloud.payment.requests[0]?.query).toMatchObject({ account: account.loginName, webCode: "W100" });
  await app.press("Close");
  await app.converse("Paid for");
});

test("only the payment page itself closes the checkout, and a payment made afterwards is noticed on reopening", async () => {
  const { page, cloud } = app;
  await app.press("Settings");
  await openCheckout();
  const address = await checkout().locator("iframe").getAttribute("src");
  // A second frame with the same address sends the same message as the real one, so nothing but
  // the sender tells them apart.
  await page.evaluate(
    (src) => document.body.append(Object.assign(document.createElement("iframe"), { src, id: "other" })),
    address,
  );
  await page.frameLocator("#other").locator("#leave").waitFor({ state: "attached" });
  // The promise is wrapped in an object, because evaluateHandle would wait for a bare one and the
  // click that resolves it comes later. The listener must be there before that click.
  const heard = await page.evaluateHandle(() => ({
    message: new Promise((resolve) => addEventListener("message", () => resolve(0))),
  }));
  // A dispatched event needs no visible, uncovered button, unlike a real click.
  await page.frameLocator("#other").locator("#leave").dispatchEvent("click");
  await heard.evaluate(({ message }) => message);
  await page.locator("#other").evaluate((frame) => frame.remove());
  // This button belongs to the checkout, so pressing it also shows that the foreign message has
  // closed nothing.
  await app.press("Refresh the account status");
  await app.sees("No new payment yet");

  await paymentPage().getByRole("button", { name: "Leave" }).click();
  await checkout().waitFor({ state: "detached" });
  // Paid while the checkout is closed, so it can be noticed only on reopening: 72 + 72 = 144.
  cloud.state.pay(account);
  await app.press("Top up");
  await app.sees("Your top-up has arrived");
  await card().getByText("¥144.00", { exact: true }).waitFor();
});

test("429 with Retry-After slows the checkout's polls", async () => {
  const { account: service } = app.cloud;
  await openCheckout();
  const before = service.requestsTo(CONFIG).length;
  service.disturb(CONFIG, new Reply(429, "", { "Retry-After": "6" }));
  await checkout().getByText("too frequently").waitFor();
  await until(() => service.requestsTo(CONFIG).length >= before + 2);
  const [refused, next] = service
    .requestsTo(CONFIG)
    .slice(before)
    .map(({ time }) => time);
  // The first request after the count is the refused one, the second the next poll. Six seconds
  // were asked for; 100 ms are left for inexact clocks.
  expect(Number(next) - Number(refused)).toBeGreaterThan(5900);
  await app.press("Close");
});

test("the records: a failure stands in their place, a long list draws a screenful, Escape closes only them", async () => {
  const { page, cloud } = app;
  // Changed on the service alone; the refresh has to carry the new key through the page into the
  // host's secrets.
  account.skillKey = "replaced-by-the-service";
  await app.press("Refresh");
  await app.sees("SkillKey updated");
  expect(await app.secret("account:skill-key")).toBe(account.skillKey);

  // 9,999 calls and the last one make the 10,000 records. The last has a name of its own, so that
  // it can be found after scrolling to the end.
  wallet().calls = [...someCalls(9999, ["hosted-fast"]), { model_name: "the-last-one", quota: 500_000 }];
  cloud.account.disturb("/api/modelConfig/rechargeDetail", new Reply(429));
  await card().getByRole("button", { name: "Usage" }).click();
  await app.sees("Too many requests");
  await app.press("Refresh");
  await app.sees("Records: 10,000");
  const list = page.getByRole("region", { name: "Usage" });
  await list.evaluate((box) => box.scrollTo(0, box.scrollHeight));
  await list.getByRole("listitem").filter({ hasText: "the-last-one" }).getByText("¥7.20").waitFor();
  // Far fewer items than records are in the document even at the end of the list, so rows are
  // drawn just for the visible part.
  expect(await list.getByRole("listitem").count()).toBeLessThan(30);
  await page.getByRole("radio", { name: "Top-ups" }).click();
  await page.getByRole("listitem").filter({ hasText: "Activation" }).getByText("+¥72.00").waitFor();
  expect(await accessibilityFaults(page, "[role=dialog].dialog-panel")).toEqual([]);
  await page.keyboard.press("Escape");
  // The card lies in the settings beneath the records; that it can still take the focus shows that
  // Escape has left the settings open.
  await card().getByRole("list", { name: "Show all 2 models" }).focus();
  await app.sees(/^All 2 models$/);
  await app.press("Close");
});

test("the gate refuses in its own words, and a refused run sends the model nothing", async () => {
  const { page, cloud, model } = app;
  // It reads the balance as it shows.
  const refreshCard = async () => {
    await app.press("Settings");
    await card().getByText("Available balance").waitFor();
    await app.press("Close");
  };
  // A run waits three seconds for its balance and then goes on the last one, also where a slow machine is the reason.
  await holdTimers(page, 3_000);
  cloud.token.disturb(BALANCE, new Reply(503));
  await app.converse("On the last balance");
  // Counted after the last run that is let through. The end of the test compares with it, so a
  // single request from a refused run would show.
  const sent = model.requests.length;

  // Whether read as seconds or milliseconds, 1000 is a moment in 1970. With 0 the next refusal is
  // about the balance and no longer about the expiry.
  wallet().expiresAt = 1000;
  await app.say("Expired?");
  await app.sees("The model service has expired. Please top up or renew");
  wallet().expiresAt = 0;
  await refreshCard();

  wallet().used = wallet().granted;
  await app.say("Empty?");
  await app.sees("Insufficient model service balance. Please top up or renew");
  // Now the balance cannot be read and the last known one is empty, so the words ask for a refresh
  // and not for a top-up.
  cloud.token.disturb(BALANCE, new Reply(503));
  await app.press("Try again");
  await app.sees("Insufficient model service balance. Please refresh the status");
  wallet().used = 0;
  await refreshCard();

  const asked = cloud.token.requests.length;
  const release = cloud.token.hold(BALANCE);
  await app.say("Still me?");
  // The run must already be waiting for its balance when the account is signed in elsewhere;
  // otherwise the change would be met before the run and not in its middle.
  await until(() => cloud.token.requests.length > asked);
  cloud.state.signIn(account);
  await app.comeBack();
  await page.getByRole("dialog", { name: "Session Expired" }).waitFor();
  release();
  await app.sees("Your login state has changed. Please send again.");
  expect(model.requests).toHaveLength(sent);
});
