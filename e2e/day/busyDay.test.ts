// The user and the agent work in one folder, workbook, browser and chat at the same time.
import { copyFileSync, existsSync, mkdirSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { OfficePackage } from "../../shared/workbook/OfficePackage.ts";
import { PanelDriver } from "../browser/support/PanelDriver.ts";
import { TestSite } from "../browser/support/TestSite.ts";
import { call, ScriptsByTask } from "../subagents/support/ScriptsByTask.ts";
import { allRest, sendMessage } from "../support/chatWindow.ts";
import { answeredBy, connectModel } from "../support/connectModel.ts";
import { ModelServer } from "../support/modelServer/ModelServer.ts";
import { seedConversations } from "../support/seedConversations.ts";
import { reload, TestHost, until } from "../support/TestHost.ts";
import { WorkbookDriver } from "../workbench/WorkbookDriver.ts";

const samples = join(import.meta.dirname, "../../shared/workbook/samples");

let site: TestSite;
let model: ModelServer;
let host: TestHost;
let page: Page;
let panel: PanelDriver;
let folder: string;

beforeAll(async () => {
  [site, model] = await Promise.all([TestSite.start(), ModelServer.start()]);
  const env = { ...answeredBy(model), TAVOAGENT_AGENT_BROWSER: "" };
  host = await TestHost.start({ window: "headless", env });
  folder = join(host.home, "Lumo");
  mkdirSync(folder);
  copyFileSync(join(samples, "openpyxl.xlsx"), join(folder, "quotation.xlsx"));
  await seedConversations(
    host,
    ["Quotation", "Order"].map((id) => ({ id, workspacePath: folder })),
  );
  page = await host.page();
  await reload(page);
  await connectModel(page);
  panel = new PanelDriver(page);
});
afterAll(async () => {
  await host?.dispose();
  await Promise.all([site, model].map((server) => server?.stop()));
});

const answer = (text: string) => page.locator(".answer .markdown").getByText(text).waitFor();
const note = (line: string) => call("bash", { command: `echo ${line} >> notes.txt` });

/** The agent orders in its page while the user fills in another one. */
async function useOneBrowser(scripts: ScriptsByTask): Promise<void> {
  const order = site.clickable("/order", `onclick="say('ordered')"`);
  const form = site.page(
    "/form",
    `<title>Form</title><textarea style="position: fixed; inset: 0" oninput="say(value)"></textarea>`,
  );
  const hasBegun = Promise.withResolvers<void>();
  scripts.on(
    "Order the samples",
    call("browser_action", { action: "open", url: order }),
    [hasBegun.promise, ...call("browser_action", { action: "click", selector: "a" })],
    note("ordered"),
    ["The samples are ordered."],
  );
  await panel.turnTo("Order");
  await sendMessage(page, "Order the samples");
  await page.getByRole("tab", { name: "order" }).waitFor();
  await panel.ask("createTab", form);
  await panel.shows("other");
  await panel.clickPage();
  await page.keyboard.type("Lu");
  await until(() => site.said.includes("Lu"));
  hasBegun.resolve();
  await until(() => site.said.includes("ordered"));
  await page.keyboard.type("mo");
  await until(() => site.said.includes("Lumo"));
}

/** Another program replaces the workbook while the user types in it, and writes his next message. */
async function useOneWorkbook(scripts: ScriptsByTask): Promise<void> {
  const workbook = new WorkbookDriver(page);
  scripts.on("Show the quotation", call("present", { files: [{ path: "quotation.xlsx" }] }), ["Here it is."]);
  await panel.turnTo("Quotation");
  await sendMessage(page, "Show the quotation");
  await answer("Here it is.");
  await page.locator(".file-chip-main", { hasText: "quotation.xlsx" }).click();
  await workbook.canBeEdited();
  await workbook.type("C3", "850");

  const kept = join(host.dataDirectory, "unsaved-edits");
  await until(() => existsSync(kept) && readdirSync(kept).some((name) => name.endsWith(".json")));
  const change = '"$TAVO_NODE" "$TAVO_CHANGE_CELLS" quotation.xlsx quotation.xlsx <<< {}';
  scripts.on("Raise it", call("bash", { command: change }), ["Not raised yet."]);
  await sendMessage(page, "Raise it by 5 %");
  await answer("Not raised yet.");
  expect(scripts.seenBy("Raise it").everything).toContain("has changed quotation.xlsx in the window");

  const isEdited = Promise.withResolvers<void>();
  scripts.on("Mail it", note("mailing"), [isEdited.promise, "Please save it first."]);
  scripts.on("And call", ["I cannot call."]);
  await sendMessage(page, "Mail it to Lumo");
  await until(() => scripts.hasAsked("Mail it"));
  // A mail would take the old price along.
  expect(scripts.seenBy("Mail it").everything).toMatch(/未保存的修改.*quotation\.xlsx/);
  await sendMessage(page, "And call them");
  await workbook.type("C4", "777");
  copyFileSync(join(samples, "libreoffice.xlsx"), join(folder, "quotation.xlsx"));
  isEdited.resolve();
  await workbook.sheet.getByText("Your own changes are still here").waitFor();
  await answer("Please save it first.");
  await answer("I cannot call.");
  await allRest(page);

  await panel.button("Save").click();
  await workbook.savedBy(() => page.getByRole("button", { name: "Save anyway" }).click());
  const saved = await OfficePackage.open(readFileSync(join(folder, "quotation.xlsx")));
  const cells = await saved.text("xl/worksheets/sheet1.xml");
  expect(["<v>850</v>", "<v>777</v>"].filter((cell) => !cells.includes(cell))).toEqual([]);
}

test("neither spoils the other's work", async () => {
  const scripts = new ScriptsByTask(model);
  await useOneBrowser(scripts);
  await useOneWorkbook(scripts);

  await panel.turnTo("Order");
  await answer("The samples are ordered.");
  expect(readFileSync(join(folder, "notes.txt"), "utf8")).toBe("ordered\nmailing\n");
  expect(site.said.filter((text) => text === "ordered")).toHaveLength(1);
  expect(model.refusals).toEqual([]);
});
