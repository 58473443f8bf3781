import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, truncateSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterEach, beforeEach, expect, test } from "vitest";
import { connectModel } from "../support/connectModel.ts";
import { TestHost, until } from "../support/TestHost.ts";

let host: TestHost;
let page: Page;
beforeEach(async () => {
  host = await TestHost.start({ window: "headless" });
  page = await host.page();
});
afterEach(() => host.dispose());

async function startAgain(): Promise<void> {
  host = await TestHost.start({ window: "headless", home: host.home });
  page = await host.page();
}

const browserFile = (name: string) =>
  join(host.dataDirectory, "window", "Default", "Local Storage", "leveldb", name);
/** Of the browser's files, the one to which it has written this text last. */
const writtenFile = (text: string) =>
  readdirSync(browserFile(""))
    .filter((name) => name.endsWith(".log"))
    .map(browserFile)
    .find((path) => readFileSync(path).includes(text));
const copy = () => join(host.dataDirectory, "window-storage.json");

/** As a program does that holds the files: the browser then keeps in memory what pages store. */
function holdStorage(): void {
  rmSync(browserFile("LOCK"));
  mkdirSync(join(browserFile("LOCK"), "held"), { recursive: true });
}
const releaseStorage = () => rmSync(browserFile("LOCK"), { recursive: true, maxRetries: 5 });

const press = (name: string) => page.getByRole("button", { name, exact: true }).first().click();
/** Of the provider that the user has connected. */
const chosenModel = () => page.getByRole("button", { name: "DeepSeek V4 Pro", exact: true });

test("settings outlast a damaged storage, and one that the browser could not open", async () => {
  await connectModel(page);
  await host.quit();
  truncateSync(browserFile("CURRENT"));
  await startAgain();
  await chosenModel().waitFor();
  await host.quit();

  holdStorage();
  await startAgain();
  await chosenModel().waitFor();
  await press("Settings");
  await press("Edit DeepSeek");
  await page.getByLabel("Name").fill("For letters");
  await page.keyboard.press("Enter");
  await until(() => readFileSync(copy(), "utf8").includes("For letters"));
  await host.kill();
  releaseStorage();
  await startAgain();
  await chosenModel().waitFor();
  await press("Settings");
  await press("Edit For letters");
});

test("a model that is connected right after the first start stays, even if the browser loses its last values", async () => {
  await until(() => writtenFile("tavo-guide-seen"));
  const file = writtenFile("tavo-guide-seen") as string;
  const { size } = statSync(file);
  await connectModel(page);
  await host.quit();
  truncateSync(file, size);
  await startAgain();
  await chosenModel().waitFor();
});

test("a value that was there for a moment stays gone, even if the browser loses that", async () => {
  await until(() => existsSync(copy()));
  await page.evaluate(() => localStorage.setItem("opening", "offer.pdf"));
  await until(() => writtenFile("offer.pdf"));
  const file = writtenFile("offer.pdf") as string;
  const { size } = statSync(file);
  await page.evaluate(() => localStorage.removeItem("opening"));
  await host.quit();
  truncateSync(file, size);
  await startAgain();
  expect(await page.evaluate(() => localStorage.getItem("opening"))).toBeNull();
});

test("what a version has stored that made no copies does not give way to an empty storage", async () => {
  await connectModel(page);
  await page.evaluate(() => {
    localStorage.removeItem("tavo-storage-revision");
    localStorage.setItem("last-change", "1");
    Storage.prototype.setItem = () => {};
  });
  // A browser that ends within the second after a change can lose it, and here no copy makes up for that.
  await until(() => writtenFile("last-change"));
  await host.quit();
  rmSync(copy(), { force: true });

  holdStorage();
  await startAgain();
  await page.getByText("Connect an AI model first").waitFor();
  await host.quit();
  releaseStorage();
  await startAgain();
  await chosenModel().waitFor();
});
