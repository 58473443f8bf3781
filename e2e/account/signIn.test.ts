import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { accessibilityFaults } from "../support/accessibility.ts";
import type { CloudAccount } from "../support/cloud/cloudState.ts";
import { Reply } from "../support/cloud/StandIn.ts";
import { reloadedBy, submitPassword } from "../support/cloud/signIn.ts";
import { connectModel } from "../support/connectModel.ts";
import { filesHolding } from "../support/filesHolding.ts";
import { reload, until } from "../support/TestHost.ts";
import { AccountWindow } from "./AccountWindow.ts";

const CHECK = "/api/authToken";

const app = new AccountWindow();
let account: CloudAccount;

const button = (name: string) => app.page.getByRole("button", { name });
const pageLog = () =>
  app.page.evaluate(() => JSON.stringify((globalThis as { __tavoLog?: unknown }).__tavoLog));

test("a wrong password keeps the input; the right one brings the skill key and the hosted models", async () => {
  const { page, cloud } = app;
  account = cloud.state.addAccount({ wallet: cloud.state.addWallet() });
  await app.press("Sign in");
  await submitPassword(page, { ...account, password: "wrong" });
  await app.sees("用户名或密码不正确");
  expect(await page.getByLabel("Username").inputValue()).toBe(account.loginName);
  expect(await accessibilityFaults(page, "[role=dialog]")).toEqual([]);

  // The page reloads before the key has come, so a start has to fetch it.
  cloud.account.disturb("/api/skill/getSkillKey", "hang");
  await reloadedBy(page, () => submitPassword(page, account));
  // The key must have been asked for before the reload, or the hanging answer would be left over
  // for the new page.
  await until(() => cloud.account.requestsTo("/api/skill/getSkillKey").length > 0);
  await reload(page);
  await expect.poll(() => app.secret("account:skill-key")).toBe(account.skillKey);
  // The last login is the one with the right password. The machine code is 64 lowercase hex
  // digits.
  expect(cloud.account.requestsTo("/api/login").at(-1)?.query.machineCode).toMatch(/^[\da-f]{64}$/);
  await app.chooseModel("hosted-fast", "hosted-smart");
  await app.converse("From the hosted model");
  expect(app.model.requests.at(-1)?.headers.authorization).toBe(`Bearer ${account.wallet?.key}`);
});

test("after a crash the user is signed in with the chosen model, and no file or log tells a secret", async () => {
  // The browser compresses what the page stores, so that is searched here and not in its files.
  const stored = await app.page.evaluate(() => JSON.stringify([{ ...localStorage }, { ...sessionStorage }]));
  // Collected before the kill, since page, log and output belong to the host that is about to go.
  const texts = stored + (await pageLog()) + app.host.output;
  await app.host.kill();
  // Held before the restart, so that the new start already meets it and the message below is sent
  // while the key is still missing.
  const release = app.cloud.account.hold("/api/modelConfig/get");
  await app.restart();
  await button(account.name).waitFor();
  await app.press("New chat");
  // It waits for the key, which only the service has.
  app.model.play(["After the crash"]);
  await app.say("Hello again");
  release();
  await app.sees("After the crash");
  await app.runEnded();
  expect(app.model.requests.at(-1)?.body.model).toBe("hosted-smart");

  const secrets = [account.password, account.token, account.skillKey, account.wallet?.key].map(String);
  // The account's name serves as a control: it must be found, which shows that the search works,
  // while none of the secrets may be.
  expect([account.name, ...secrets].filter((text) => texts.includes(text))).toEqual([account.name]);
  // The same control for the files: the text of a chat is found in them, so the empty result for
  // the secrets means something.
  expect(filesHolding(["From the hosted model"], app.host.home)).not.toEqual([]);
  expect(filesHolding(secrets, app.host.home)).toEqual([]);
});

test("hosted models that cannot be reached are no reason to set up others, and answer once their service does", async () => {
  const { page, cloud } = app;
  // More failures than one, since the page may ask again by itself before the message about the
  // service is seen.
  cloud.account.disturb("/api/modelConfig/get", ...Array(9).fill(new Reply(503)));
  await reload(page);
  await app.sees("The model service cannot be reached");
  // The same call without answers ends the failures; otherwise the next message could still meet
  // what is left of the nine.
  cloud.account.disturb("/api/modelConfig/get");
  await app.converse("Back again");
});

test("a check that fails signs nobody out; a sign-in elsewhere does, while a run on the user's own model goes on", async () => {
  const { page, cloud, model } = app;
  // Splitting gives one more than the number of warnings, which does not matter, as the values are
  // only compared with each other.
  const warnings = async () => (await pageLog()).split("鉴权检查未通过").length;
  // Three ways to fail: an error status, a success that holds no JSON, and a success without a
  // body. Waiting for a new warning after each makes sure that the check has ended before the next
  // answer is set up.
  for (const answer of [new Reply(502), new Reply(200, "<html>"), new Reply(204)]) {
    const before = await warnings();
    cloud.account.disturb(CHECK, answer);
    await app.comeBack();
    await until(async () => (await warnings()) > before);
  }
  await button(account.name).waitFor();

  await connectModel(page);
  await app.press("New chat");
  await app.chooseModel("hosted-smart", "DeepSeek");
  const rest = Promise.withResolvers<void>();
  // The answer stops at the promise, so the run is in its middle when the sign-in elsewhere is
  // noticed.
  model.play(["First half", rest.promise, " and the second"]);
  await app.say("Go");
  await app.sees("First half");
  // Signs the account in on the service, past this window, which makes the window's own sign-in
  // the older one.
  cloud.state.signIn(account);
  await app.comeBack();
  await page.getByRole("dialog", { name: "Session Expired" }).getByText("another device").waitFor();
  rest.resolve();
  await app.sees("First half and the second");
  await app.runEnded();
  // Token and skill key go from the host a little later than the dialog comes, hence the poll.
  await expect
    .poll(() => Promise.all([app.secret("account:token"), app.secret("account:skill-key")]))
    .toEqual([null, null]);
  expect(await page.evaluate(() => localStorage.getItem("tavo-settings"))).not.toContain("isEnterprise");

  await app.press("Sign in again");
  // The password is kept when a session expires, so the form comes filled in and one press is
  // enough.
  await expect.poll(() => page.getByLabel("Password", { exact: true }).inputValue()).toBe(account.password);
  await reloadedBy(page, () => app.press("Sign in"));
});

test("the profile takes a photo at a small size, and signing out is asked about", async () => {
  const { page } = app;
  const stored = () => page.evaluate(() => JSON.parse(localStorage.getItem("tavo-settings") ?? "").state);
  await app.press(account.name);
  await page.getByRole("menuitem", { name: "Edit profile" }).click();
  await page.getByLabel("Nickname").fill("  Ann ");
  await page
    .getByRole("dialog")
    .locator("input[type=file]")
    .setInputFiles({ name: "me.png", mimeType: "image/png", buffer: await page.screenshot() });
  const picture = page.getByRole("dialog").locator("img");
  // The screenshot has the window's size, so the square of 256 pixels is the page's work.
  await expect
    .poll(() => picture.evaluate((image: HTMLImageElement) => [image.naturalWidth, image.naturalHeight]))
    .toEqual([256, 256]);
  // The picture shows in the dialog already, but nothing is stored before Save.
  expect((await stored()).userAvatar).toBe("");
  await app.press("Save");
  await expect.poll(stored).toMatchObject({
    userNickname: "Ann",
    userAvatar: expect.stringMatching(/^data:image\/webp/),
  });

  await app.press(account.name);
  await page.getByRole("menuitem", { name: "Sign out" }).click();
  // The menu item has only opened a question; this presses the button in its dialog, and that is
  // what reloads the page.
  await reloadedBy(page, () => app.press("Sign out"));
  await button("Sign in").waitFor();
  expect(await app.secret("account:token")).toBeNull();
});

test("a message begun before the sign-in stands after it, and can be sent", async () => {
  const { page, model } = app;
  const composer = page.locator(".composer-editor");
  await composer.fill("Find buyers of lamps");
  await app.press("Sign in");
  await expect.poll(() => page.getByLabel("Password", { exact: true }).inputValue()).toBe(account.password);
  await app.press("Sign in");
  await button(account.name).waitFor();
  model.play(["Here are three"]);
  // Enter without filling in again: the text must have outlived the sign-in by itself.
  await composer.press("Enter");
  await app.sees("Here are three");
  await app.runEnded();
  expect(JSON.stringify(model.requests.at(-1)?.body)).toContain("Find buyers of lamps");

  await app.press(account.name);
  await page.getByRole("menuitem", { name: "Sign out" }).click();
  await reloadedBy(page, () => app.press("Sign out"));
  await app.sees("Here are three");
});

test("signing in by phone takes a solved puzzle, whose scripts reach nothing of the program", async () => {
  const { page, cloud, host } = app;
  const phone = "13812345678";
  writeFileSync(join(host.home, ".tavo", "invite_code.txt"), "W100");
  await app.press("Sign in");
  // The saved password has arrived.
  await page.getByRole("radio", { name: "Password", checked: true }).waitFor();
  await page.getByRole("radio", { name: "Phone" }).click();
  // Eleven digits, but with a 2 in front where the valid number below has a 1.
  await page.getByLabel("Phone number").fill("23812345678");
  await app.press("Get code");
  await app.sees("Enter a valid phone number");
  await page.getByLabel("Phone number").fill(` ${phone} `);
  // The loader fails once, so the same press that opened the puzzle has to offer another try.
  cloud.account.disturb("/captcha/loader.js", new Reply(503));
  await app.press("Get code");
  await app.sees("Failed to load the captcha");
  await app.press("Try again");

  const puzzle = page.frameLocator("iframe[title='Security Check']");
  // Pulls the slider to the middle of the gap, or stops short of it by the given pixels. With 40
  // the piece ends 40 pixels too far left, with 0 it fits.
  const drag = async (miss: number) => {
    await puzzle.locator(".slider").hover();
    const [slider, gap] = await Promise.all([
      puzzle.locator(".slider").boundingBox(),
      puzzle.locator(".gap").boundingBox(),
    ]);
    if (!slider || !gap) throw new Error("The puzzle is not shown");
    await page.mouse.down();
    // Several steps, so that the puzzle gets moves in between as from a hand, and not one jump.
    await page.mouse.move(gap.x + gap.width / 2 - miss, slider.y + slider.height / 2, { steps: 5 });
    await page.mouse.up();
  };
  await drag(40);
  await app.sees("Verification failed, please try again");

  // Runs inside the puzzle's frame. The async wrappers turn an error thrown at once into a
  // rejection, so that one failing attempt does not keep the others from being tried.
  const reached = await puzzle.locator("body").evaluate(async (_, health) => {
    const attempts = [
      async () => parent.document.title,
      async () => localStorage.length,
      () => fetch(health, { mode: "no-cors" }),
    ];
    // A no-cors request would succeed even without the host's consent to read its answer, so a
    // rejection means that the request itself was stopped.
    return (await Promise.allSettled(attempts.map((attempt) => attempt()))).map(({ status }) => status);
  }, `${host.apiBase}/health`);
  expect(reached).toEqual(["rejected", "rejected", "rejected"]);
  // The message of a solved puzzle, but sent by the page's own window and not by the frame.
  await page.evaluate(() => postMessage({ event: "solved", token: "forged" }));

  await drag(0);
  await until(() => cloud.state.smsCodes.has(phone));
  // Exactly one code was asked for, so neither the missed drag nor the forged message has counted.
  expect(cloud.account.requestsTo("/api/sendPhoneCode")).toHaveLength(1);
  expect(await page.getByRole("button", { name: /^1\d\ds$/ }).isDisabled()).toBe(true);
  expect(await page.getByLabel("Invite code").isEditable()).toBe(false);
  await page.getByLabel("SMS code").fill(String(cloud.state.smsCodes.get(phone)));
  await reloadedBy(page, () => app.press("Sign in"));
  await button(phone).waitFor();
  // The invite code came from the file and could not be edited, and it reaches the service with
  // the login.
  expect(cloud.account.requestsTo("/api/phoneLogin")[0]?.query.webCode).toBe("W100");
});
