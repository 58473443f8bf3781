import { mkdirSync, rmSync } from "node:fs";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { accessibilityFaults } from "../support/accessibility.ts";
import { openChatWindow, sendMessage } from "../support/chatWindow.ts";
import { holdTimers } from "../support/holdTimers.ts";
import type { ModelServer } from "../support/modelServer/ModelServer.ts";
import { type TestHost, until } from "../support/TestHost.ts";
import { GLOBAL, LESSONS, StateFiles, textsOf, USER } from "./memoryScene.ts";

const SOUL = "SOUL.md";

let model: ModelServer;
let host: TestHost;
let page: Page;
let files: StateFiles;

beforeAll(async () => {
  ({ model, host, page } = await openChatWindow());
  files = new StateFiles(host.home);
});
afterAll(async () => {
  await host.dispose();
  await model.stop();
});

const settings = () => page.getByRole("dialog", { name: "Settings" });
const button = (name: string) => settings().getByRole("button", { name, exact: true });
const tab = (name: string) => settings().getByRole("group").getByRole("button", { name, exact: true });
const row = (text: string) => settings().getByRole("listitem").filter({ hasText: text });
const entryBox = () => page.getByLabel("Text of the entry");
const personaBox = () => page.getByRole("textbox", { name: "Persona" });
const answer = (name: string) =>
  page.getByRole("alertdialog").getByRole("button", { name, exact: true }).click();
const faults = () => accessibilityFaults(page, "[role=dialog]");

async function open(section: string): Promise<void> {
  await page.getByRole("button", { name: "Settings", exact: true }).first().click();
  await button(section).click();
}

async function close(): Promise<void> {
  await button("Close").click();
  await settings().waitFor({ state: "detached" });
}

const send = (words: string) => sendMessage(page, words);

async function ended(text: string): Promise<void> {
  await page.locator(".answer").getByText(text).waitFor();
  await page.getByRole("button", { name: "Stop", exact: true }).waitFor({ state: "detached" });
}

async function nextPrompt(): Promise<string | undefined> {
  const text = `Answer ${model.requests.length}.`;
  model.play([text]);
  await send("Go on");
  await ended(text);
  return textsOf(model.requests.at(-1))[0];
}

test("what the agent saves appears in the open settings; deleted there, it leaves the prompt", async () => {
  const opened = Promise.withResolvers<void>();
  const content = "Sells garden furniture from Ningbo";
  model.play(
    [opened.promise, { toolCall: "memory_add", arguments: { target: "user", content } }],
    ["Noted."],
  );
  await send("Remember what I do");
  await open("Memory");
  await page.getByText("Nothing remembered yet").waitFor();
  opened.resolve();
  await row(content).waitFor();
  expect(await faults()).toEqual([]);
  await close();
  await ended("Noted.");
  expect(await nextPrompt()).toContain(content);

  await open("Memory");
  await row(content).getByRole("button", { name: "Delete entry" }).click();
  await answer("Delete");
  await page.getByText("Nothing remembered yet").waitFor();
  await close();
  expect(await nextPrompt()).not.toContain(content);
});

test("an edit joins what was written meanwhile, and one whose entry has changed is refused but not lost", async () => {
  files.fill(GLOBAL, ["FOB Ningbo", "30 days"]);
  await open("Memory");
  await tab("General").click();
  await row("30 days").getByRole("button", { name: "Edit" }).click();
  await page.keyboard.press("Escape");
  await entryBox().waitFor({ state: "detached" });
  await row("30 days").getByRole("button", { name: "Edit" }).click();
  await entryBox().fill("45 days");
  await page.keyboard.press("Escape");
  await answer("Keep editing");
  files.fill(GLOBAL, ["30 days", "Samples are free"]);
  await button("Save").click();
  await row("Samples are free").waitFor();
  expect(files.contents(GLOBAL)).toEqual(["45 days", "Samples are free"]);

  await row("45 days").getByRole("button", { name: "Edit" }).click();
  await entryBox().fill("60 days");
  files.fill(GLOBAL, ["20 days"]);
  await button("Save").click();
  const conflict = page.getByText("Your change was not saved.");
  await conflict.waitFor();
  await tab("Lessons").click();
  await answer("Keep editing");
  expect(await entryBox().inputValue()).toBe("60 days");
  await button("Cancel editing").click();
  await row("20 days").waitFor();
  expect(await conflict.isVisible()).toBe(true);

  await button("Add entry").click();
  await entryBox().fill("Pallets only");
  await button("Save").click();
  await conflict.waitFor({ state: "detached" });
  await entryBox().waitFor({ state: "detached" });
  expect(files.contents(GLOBAL)).toEqual(["20 days", "Pallets only"]);
  await close();
});

test("a lesson shows its kind and date, and is deleted only as it was listed", async () => {
  files.fill(LESSONS, ["[correction] Quote in euros"]);
  await open("Memory");
  await tab("Lessons").click();
  await row("Quote in euros").getByText("Correction2025-03-01").waitFor();
  files.fill(LESSONS, ["[insight] Ask first", "[correction] Quote in euros"]);
  const remove = async () => {
    await row("Quote in euros").getByRole("button", { name: "Delete lesson" }).click();
    await answer("Delete");
  };
  await remove();
  await page.getByRole("alertdialog").getByText("This lesson has changed meanwhile").waitFor();
  await answer("Cancel");
  await page.getByText("2 in all").waitFor();
  await remove();
  await page.getByText("1 in all").waitFor();
  expect(files.contents(LESSONS)).toEqual(["[insight] Ask first"]);

  rmSync(files.path(USER));
  mkdirSync(files.path(USER));
  await tab("About me").click();
  await page.getByText("The memory could not be read").waitFor();
  expect(await button("Add entry").count()).toBe(0);
  await close();
});

test("the persona is shown whole, saved on leaving and at the quit, and no failure is hidden", async () => {
  mkdirSync(files.path(SOUL));
  await open("Persona");
  await page.getByText("The persona could not be read").waitFor();
  expect(await personaBox().count()).toBe(0);
  rmSync(files.path(SOUL), { recursive: true, maxRetries: 5 });
  const long = "Be brief. ".repeat(500).trim();
  files.write(SOUL, long);
  await button("Try again").click();
  await page.getByText("4999 / 2000").waitFor();
  expect(await faults()).toEqual([]);

  await personaBox().fill("Be kind.");
  await until(() => files.read(SOUL) === "Be kind.\n");

  // From here on the pause after the typing never ends: only leaving can save.
  await holdTimers(page, 800);
  await personaBox().fill(`Call me Lin. ${long}`);
  await close();
  await until(() => files.read(SOUL) === `Call me Lin. ${long}\n`);
  expect(await nextPrompt()).toMatch(/## 你的性格\nCall me Lin\..*\n\.\.\.\(性格设定已截断/);

  await open("Persona");
  await button("Restore default").click();
  rmSync(files.path(SOUL));
  mkdirSync(files.path(SOUL));
  await answer("OK");
  await page.getByText("The persona was not saved").waitFor();
  expect(await personaBox().inputValue()).toMatch(/^# 身份/);
  rmSync(files.path(SOUL), { recursive: true, maxRetries: 5 });

  await personaBox().fill("Last words");
  await host.quit();
  expect(files.read(SOUL)).toBe("Last words\n");
});
