import { readdirSync, renameSync, rmSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { buildPagesOnce } from "../support/buildPages.ts";
import { reload, TestHost } from "../support/TestHost.ts";

let pages: string;
let host: TestHost;
let page: Page;

beforeAll(async () => {
  const trial = join(import.meta.dirname, "trialFeatures", "features.ts");
  pages = await buildPagesOnce([
    {
      name: "trial-features",
      enforce: "pre",
      resolveId: (id, importer) =>
        id === "./features.ts" && importer?.includes("/frontend/app/") ? trial : null,
    },
  ]);
  host = await TestHost.start({ window: "headless", args: [`--pages=${pages}`] });
  page = await host.page();
  await reload(page);
});

afterAll(async () => {
  await host.dispose();
  rmSync(pages, { recursive: true, force: true, maxRetries: 5 });
});

const button = (name: string) => page.getByRole("button", { name, exact: true });

test("a feature's view is read when it is first opened, and again after that has failed", async () => {
  const assets = join(pages, "assets");
  const file = join(assets, readdirSync(assets).find((name) => name.startsWith("TrialView")) as string);
  renameSync(file, `${file}.away`);
  await button("Trial").click();
  await page.getByText("This page could not be loaded").waitFor();
  renameSync(`${file}.away`, file);
  await button("Try again").click();
  await page.getByRole("main").getByText("The trial's own view").waitFor();
  expect(await button("Trial").getAttribute("aria-current")).toBe("page");
  expect(await button("Absent").count()).toBe(0);
});

test("features that throw, hang or crash keep neither the others nor the chat from working", async () => {
  await page.locator("html[data-trial-started]").waitFor();
  await button("Crash").click();
  await page.getByText("Broken on purpose").waitFor();
  await button("New chat").first().click();
  await page.getByRole("textbox").fill("Still here");
});

test("a feature's settings tab stands at its rank", async () => {
  await button("Settings").click();
  await button("Trial tab").click();
  const dialog = page.getByRole("dialog");
  await dialog.getByText("The trial's own view").waitFor();
  const tabs = await dialog.getByRole("navigation").getByRole("button").allInnerTexts();
  expect(tabs.slice(-3)).toEqual(["Trial tab", "General", "About"]);
});
