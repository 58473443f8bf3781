/*
 * Runs the window with no account: first without addresses of services, then with models from a
 * model.txt, and at last with services that never answer. The home is kept throughout, so the key
 * connected in the first test and the installed model of the second are both still there in the
 * third.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { connectModel } from "../support/connectModel.ts";
import { reload } from "../support/TestHost.ts";
import { AccountWindow } from "./AccountWindow.ts";

const app = new AccountWindow({ withServices: false });
const card = () => app.page.getByRole("region", { name: "Tavo model service" });

test("without any service the login says so and leads to the settings, and the user's own key works", async () => {
  const { page } = app;
  const outside: string[] = [];
  page.on(
    "request",
    (request) =>
      /^https?:\/\/(?!127\.0\.0\.1|[\w.]+\.localhost)/.test(request.url()) && outside.push(request.url()),
  );
  await app.press("Sign in");
  await app.sees("This installation has no account service");
  await app.press("Open the model settings");
  await app.sees("No provider of your own yet");
  await app.press("Close");
  await connectModel(page);
  await app.converse("On my own key");
  expect(await page.getByRole("button", { name: "Contact support" }).count()).toBe(0);
  await app.press("Settings");
  await app.sees("Providers enabled: 1");
  expect(await card().count()).toBe(0);
  expect(outside).toEqual([]);
});

test("a model.txt alone brings models that run, and its card", async () => {
  // The file points at the test's model server but has a key of its own, by which the request
  // below can be told from one with the user's key.
  const config = { Domain: `${app.model.url}/v1`, TokenKey: "sk-installed", Models: ["installed-model"] };
  writeFileSync(join(app.host.dataDirectory, "model.txt"), JSON.stringify(config));
  await reload(app.page);
  await app.press("New chat");
  await app.chooseModel("DeepSeek", "installed-model");
  await app.converse("On the installed key");
  expect(app.model.requests.at(-1)?.headers.authorization).toBe("Bearer sk-installed");
  await app.press("Settings");
  await card().getByText("Pre-installed").waitFor();
  // Nothing can be topped up or refreshed on installed models, so the card has no buttons.
  expect(await card().getByRole("button").count()).toBe(0);
});

test("services that all hang hold up neither the start nor a run, and nobody asks for a sign-in", async () => {
  for (const standIn of app.cloud.standIns) standIn.hangs = true;
  // The restart hands over the services' addresses, which the first start left out, so the program
  // now does try to reach them.
  await app.restart();
  await app.press("New chat");
  await app.chooseModel("installed-model", "DeepSeek");
  await app.converse("In spite of them");
  expect(await app.page.getByRole("dialog").count()).toBe(0);
  // The experts for everybody need no account.
  const asked = [...app.cloud.account.requests, ...app.cloud.payment.requests];
  // Apart from the list of experts, neither the account service nor the payment page may have been
  // asked for anything.
  expect(asked.filter(({ path }) => path !== "/api/expert/list")).toEqual([]);
});
