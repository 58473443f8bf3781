import { readFileSync } from "node:fs";
import { join } from "node:path";
import { beforeAll, expect, test } from "vitest";
import { AccountWindow } from "../account/AccountWindow.ts";
import { accessibilityFaults } from "../support/accessibility.ts";
import type { StoredBase, StoredKnowledge } from "../support/cloud/StoredKnowledge.ts";
import { reloadedBy, submitPassword } from "../support/cloud/signIn.ts";

const samples = join(import.meta.dirname, "..", "..", "host", "knowledge", "extraction", "samples");

const app = new AccountWindow();
let knowledge: StoredKnowledge;
let catalogue: StoredBase;

const button = (name: string | RegExp) => app.page.getByRole("button", { name, exact: true });
const field = (name: string) => app.page.getByLabel(name, { exact: true });
const requestsOfKnowledge = () =>
  app.cloud.account.requests.filter(({ path }) => path.startsWith("/api/kb/"));
const openPage = () => button("Cloud knowledge").click();

beforeAll(async () => {
  const account = app.cloud.state.addAccount();
  knowledge = app.cloud.state.knowledgeOf(account);
  await openPage();
  await app.sees("Sign in to use your cloud knowledge bases");
  expect(requestsOfKnowledge()).toEqual([]);
  await app.press("Sign in");
  await reloadedBy(app.page, () => submitPassword(app.page, account));
  await openPage();
  await app.sees("No knowledge bases yet");
});

test("a new knowledge base takes a file as it is, and shows when it has been read", async () => {
  await app.press("New knowledge base");
  await field("Name").fill("LED 灯具产品资料");
  await app.press("Create");
  await button("LED 灯具产品资料").click();
  catalogue = knowledge.bases[0] as StoredBase;
  const finishReading = knowledge.holdReading();
  const bytes = readFileSync(join(samples, "quote.pdf"));
  const chooser = app.page.locator("input[type=file]");
  await chooser.setInputFiles({ name: "汉堡报价单.PDF", mimeType: "application/pdf", buffer: bytes });
  await app.sees("Processing");
  expect(Buffer.from(catalogue.documents[0]?.bytes ?? [])).toEqual(bytes);
  expect(await accessibilityFaults(app.page)).toEqual([]);
  finishReading();
  await app.page.getByText("Processing").waitFor({ state: "detached" });
  await button("汉堡报价单.PDF").click();
  await app.sees("离岸单价 3.85 美元");
  await app.press("Close");

  await chooser.setInputFiles({ name: "价格.exe", mimeType: "", buffer: Buffer.from("MZ") });
  await app.sees(".exe files are not supported");
  expect(catalogue.documents).toHaveLength(1);
});

test("on a laptop's screen at 150 %, a document is seen whole", async () => {
  const usual = { width: 1280, height: 800 };
  await app.page.setViewportSize({ width: 910, height: 430 });
  const document = button("汉堡报价单.PDF");
  await document.scrollIntoViewIfNeeded();
  const seen = await document.evaluate(
    (row) =>
      new Promise<number>((resolve) =>
        new IntersectionObserver(([entry]) => resolve(entry?.intersectionRatio ?? 0)).observe(row),
      ),
  );
  expect(seen).toBeGreaterThan(0.99);
  await app.page.setViewportSize(usual);
});

test("a press beside the dialog does not take the text away that the user is writing", async () => {
  await app.press("Add text");
  await field("Title").fill("Zahlungsarten");
  await field("Text").fill("T/T, 30 % im Voraus");
  await app.page.mouse.click(5, 5);
  await app.press("Keep editing");
  await app.press("Add");
  await app.page.getByRole("dialog").waitFor({ state: "detached" });
  expect(catalogue.documents.map(({ title }) => title)).toContain("Zahlungsarten");
});

test("a long document is read page by page, and a search finds its passage", async () => {
  const chunks = Array.from(
    { length: 120 },
    (_, index) => `第 ${index + 1} 款投光灯，起订量 ${500 + index} 只`,
  );
  knowledge.addTexts(catalogue, "产品目录", chunks);
  await button("LED 灯具产品资料").click();
  await button("产品目录").click();
  const rows = app.page.getByRole("region", { name: "Document" }).getByRole("listitem");
  for (const count of [50, 100, 120]) {
    await expect.poll(() => rows.count()).toBe(count);
    if (count < 120) await app.press("Load more passages");
  }
  expect(await rows.last().textContent()).toContain(chunks.at(-1));
  expect(await button("Load more passages").count()).toBe(0);
  await app.page.keyboard.press("Escape");

  await app.page.getByRole("radio", { name: "Search" }).click();
  await field("Type a question or keywords").fill("起订量 619 只");
  app.cloud.account.disturb("/api/kb/search", { Result: false, Data: null, MessageText: "检索服务繁忙" });
  await field("Type a question or keywords").press("Enter");
  await app.sees("检索服务繁忙");
  await app.press("Try again");
  await app.sees(chunks.at(-1) as string);
  await app.page.getByRole("radio", { name: "Documents" }).click();
});

test("what comes late for one knowledge base is not shown in the next", async () => {
  const other = knowledge.addBase("Preislisten");
  knowledge.addTexts(other, "Preise 2026", ["FOB Ningbo"]);
  await reopenPage();
  const lists = () => app.cloud.account.requestsTo("/api/kb/doc/list");
  const earlier = lists().length;
  const answer = app.cloud.account.hold("/api/kb/doc/list");
  await button("LED 灯具产品资料").click();
  await expect.poll(() => lists()[earlier]?.query.KbId).toBe(catalogue.id);
  await button("Preislisten").click();
  await app.sees("Preise 2026");
  const late = app.page.waitForResponse((response) => response.url().includes(catalogue.id));
  answer();
  await (await late).finished();
  // What the page gets now it gets after the late answer.
  knowledge.limitMB = 234;
  await app.press("Refresh the service's state");
  await app.sees(/234\.0 MB/);
  expect(await app.page.getByRole("list", { name: "Documents" }).textContent()).toContain("Preise 2026");
});

test("a refused switch goes back, and a refused deletion says so", async () => {
  app.cloud.account.disturb("/api/kb/status", { Result: false, Data: null, MessageText: "没有权限" });
  await app.page.getByRole("switch", { name: "Switch off “Preislisten”" }).click();
  await app.sees("没有权限");
  await app.page.getByRole("switch", { name: "Switch off “Preislisten”" }).click();
  await app.page.getByRole("switch", { name: "Switch on “Preislisten”" }).waitFor();
  await expect.poll(() => knowledge.bases[1]?.status).toBe("disabled");

  app.cloud.account.disturb("/api/kb/delete", { Result: false });
  await button("Delete “Preislisten”").click();
  await app.press("Delete");
  await app.sees("It could not be deleted");
  await app.press("Delete");
  await expect.poll(() => knowledge.bases).toEqual([catalogue]);
  await button("Preislisten").waitFor({ state: "detached" });
});

test("an expired service closes the page to the keyboard too", async () => {
  knowledge.status = "已过期";
  await reopenPage();
  await app.sees("Contact support");
  await button("Refresh the service's state").focus();
  await app.page.keyboard.press("Tab");
  expect(await app.page.evaluate(() => document.activeElement?.textContent)).toBe("Contact support");
  knowledge.status = "已开通";
  await app.press("Refresh the service's state");
  await button("Contact support").waitFor({ state: "detached" });
});

async function reopenPage(): Promise<void> {
  await button("Mail").click();
  await openPage();
}
