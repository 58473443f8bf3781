import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { MainWindowBridge } from "../../shared/bridge.ts";
import { PanelDriver } from "../browser/support/PanelDriver.ts";
import { openChatWindow, sendMessage } from "../support/chatWindow.ts";
import type { ModelServer } from "../support/modelServer/ModelServer.ts";
import { hostPlatform, type TestHost, until } from "../support/TestHost.ts";

const programs = mkdtempSync(join(tmpdir(), "tavo-programs-"));
const openedFile = join(programs, "opened");
const opened = () => readFileSync(openedFile, "utf8").split("\n").filter(Boolean);

let model: ModelServer;
let host: TestHost;
let page: Page;

beforeAll(async () => {
  writeFileSync(openedFile, "");
  writeFileSync(join(programs, "xdg-open"), `#!/bin/sh\necho "$@" >> ${openedFile}\n`, { mode: 0o700 });
  const PATH = `${programs}:${process.env.PATH}`;
  ({ model, host, page } = await openChatWindow({ PATH }));
});
afterAll(async () => {
  await host.dispose();
  await model.stop();
  rmSync(programs, { recursive: true, maxRetries: 5 });
});

async function ask(text: string): Promise<void> {
  await page.getByRole("button", { name: "New chat", exact: true }).first().click();
  await sendMessage(page, text);
}

test("markup that gets into the page runs no script", async () => {
  const outcome = await page.evaluate(
    () =>
      new Promise((resolve) => {
        Object.assign(globalThis, { injected: () => resolve("ran") });
        addEventListener("securitypolicyviolation", () => resolve("refused"), { once: true });
        const holder = document.body.appendChild(document.createElement("div"));
        holder.hidden = true;
        holder.innerHTML = '<img src="data:," onerror="injected()">';
      }),
  );
  expect(outcome).toBe("refused");
});

test("a frame in the page is not answered by the bridge, nor obeyed", async () => {
  const projects = await page.evaluate(async () => {
    const registry = (globalThis as unknown as MainWindowBridge).__TAVOAGENT_PROJECT_REGISTRY__;
    const frame = document.body.appendChild(document.createElement("iframe"));
    frame.hidden = true;
    const inside = frame.contentWindow as unknown as { tavoDesktopCall?(text: string): void };
    const project = { id: "p", name: "From the frame", workspacePath: "/p", createdAt: 1, lastActiveAt: 1 };
    if (!inside.tavoDesktopCall) throw new Error("The frame has no way to call, so this shows nothing");
    inside.tavoDesktopCall(
      JSON.stringify({ id: -1, channel: "project-registry:replace", args: [[project]] }),
    );
    // Calls arrive in order.
    return registry.list();
  });
  expect(projects).toEqual([]);
});

test("only web, mail and telephone addresses become links", async () => {
  const addresses = [
    "https://example.com/a",
    "mailto:li@example.com",
    "tel:+4930123",
    "irc://example.com",
    "ms-msdt:/id",
    "file:///etc/passwd",
    "//example.com/b",
  ];
  model.play([`${addresses.map((address, index) => `[link ${index}](${address})`).join(" ")} End.`]);
  await ask("Links");
  const answer = page.locator(".answer .markdown");
  await answer.getByText("End.").waitFor();
  const links = await answer.locator("a").evaluateAll((all) => all.map((link) => link.getAttribute("href")));
  expect(links).toEqual(addresses.filter((address) => /^(https|mailto|tel):/.test(address)));
});

test.runIf(hostPlatform === "linux")(
  "a click shows a file beside the chat; its program opens a document, but never runs a script",
  async () => {
    const write = (path: string) => ({ toolCall: "write", arguments: { path, content: "echo" } });
    model.play([write("report.txt.sh"), write("report.txt")], ["I wrote `report.txt.sh` and `report.txt`."]);
    await ask("Write both");
    // At its end the turn shows its document, which must not come between the clicks.
    await until(async () => (await new PanelDriver(page).ask("getState")).workbenchTabs.length === 1);
    const openByProgram = async (name: string) => {
      await page.locator(".answer .markdown").getByRole("button", { name, exact: true }).click();
      await page.locator(".workbench-sheet").getByRole("heading", { name, exact: true }).waitFor();
      await page.getByRole("button", { name: "More actions", exact: true }).click();
      await page.getByRole("menuitem", { name: "Open with the default app" }).click();
    };
    await openByProgram("report.txt.sh");
    await until(() => opened().length === 1);
    await openByProgram("report.txt");
    await until(() => opened().length === 2);
    const [folder] = opened();
    expect(opened()).toEqual([folder, `${folder}/report.txt`]);
  },
);

test.runIf(hostPlatform === "linux")("a mail address in an answer opens the mail program", async () => {
  model.play(["Write to anna@buyer.example."]);
  await ask("Who buys there?");
  await page.locator(".answer").getByRole("link", { name: "anna@buyer.example" }).click();
  await until(() => opened().includes("mailto:anna@buyer.example"));
});
