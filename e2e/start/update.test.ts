import { afterAll, expect, test } from "vitest";
import { emitEvent } from "../../shared/api/events.ts";
import type { UpdateCheck, UpdateEvents } from "../../shared/api/update.ts";
import { allRest, openChatWindow, sendMessage } from "../support/chatWindow.ts";
import { closeSettings } from "../support/connectModel.ts";
import { reload } from "../support/TestHost.ts";

const { model, host, page } = await openChatWindow({ TAVOAGENT_UPDATES_BASE_URL: "http://127.0.0.1:9" });
afterAll(async () => {
  await host.dispose();
  await model.stop();
});

const tell = <Name extends keyof UpdateEvents>(event: Name, payload: UpdateEvents[Name]) =>
  host.call(emitEvent, { event, payload });
const badge = page.locator("button[data-brand-badge]");

/** Only an installed program is updated, so the test answers in the place of its updater. */
async function answerUpdates(): Promise<string[]> {
  const asked: string[] = [];
  const found: UpdateCheck = { currentVersion: "1.0.0", hasUpdate: true, latestVersion: "9.0.0" };
  await page.route("**/api/v1/update/*", (route) => {
    const name = route.request().url().split("/").at(-1) ?? "";
    asked.push(name);
    const data = { check: found, downloaded: null }[name];
    return route.fulfill({ json: { success: true, data: data === undefined ? { ok: true } : data } });
  });
  // The last check was a moment ago.
  await page.addInitScript(() => {
    const { now } = Date;
    Date.now = () => now() + 7 * 3_600_000;
  });
  await reload(page);
  return asked;
}

test("an update that fails says why and is tried again; its restart ends no work unasked", async () => {
  const asked = await answerUpdates();
  await page.locator("[data-brand-badge]").waitFor();
  await tell("update:error", { message: "The update feed has stopped answering" });
  await badge.click();
  await page.getByText("(The update feed has stopped answering)").waitFor();
  await page.getByRole("button", { name: "Try again" }).click();
  await expect.poll(() => asked).toContain("install");
  await closeSettings(page);

  const answer = Promise.withResolvers<void>();
  model.play([answer.promise, "Done"]);
  await sendMessage(page, "Write the offer");
  await page.getByRole("img", { name: "Conversation in progress" }).waitFor();
  await tell("update:downloaded", { version: "9.0.0" });
  await badge.filter({ hasText: "Restart" }).click();
  const question = page.getByRole("alertdialog", { name: "Restart to install" });
  await question.getByRole("button", { name: "Cancel" }).click();
  await question.waitFor({ state: "detached" });
  expect(asked).not.toContain("relaunch");

  answer.resolve();
  await allRest(page);
  await badge.click();
  await expect.poll(() => asked).toContain("relaunch");
});
