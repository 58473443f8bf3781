import { afterAll, beforeAll, expect, test } from "vitest";
import { AccountWindow } from "../account/AccountWindow.ts";
import { TestSite } from "../browser/support/TestSite.ts";
import type { StoredBase } from "../support/cloud/StoredKnowledge.ts";
import { reloadedBy, submitPassword } from "../support/cloud/signIn.ts";
import type { Script } from "../support/modelServer/script.ts";

const paragraph = (subject: string) =>
  `<p>${`${subject}需要提前确认目的港的要求，并在装船之前把文件寄给客户的报关行。`.repeat(4)}</p>`;
const rowOf = (cells: readonly string[]) =>
  `<tr>\n  ${cells.map((text) => `<td>${text}</td>`).join("")}\n</tr>`;
const prices = [
  ["TB-105", "", "4.20"],
  ["TB-111", "29.10", "8<sup>60</sup>"],
];
const article = `<h1>德国清关指南</h1>${["商业发票", "原产地证明", "装箱单"].map(paragraph).join("")}<p>$5 each</p><table>${prices.map(rowOf).join("")}</table>`;
const menu = "<nav><a href=/>首页</a><a href=/login>登录</a><a href=/cart>购物车</a></nav>";

const app = new AccountWindow();
let site: TestSite;
let base: StoredBase;

const button = (name: string) => app.page.getByRole("button", { name, exact: true });
const sections = () => app.page.getByRole("textbox", { name: /^Section/ });
const readWith = async (way: string, address: string) => {
  await button("Import web page").click();
  await app.page.getByLabel("Address").fill(address);
  await button(way).click();
};
/** Imports what the dialog shows. */
const takeOver = async () => {
  const before = base.documents.length;
  await button("Import").click();
  await app.page.getByRole("dialog").waitFor({ state: "detached" });
  expect(base.documents).toHaveLength(before + 1);
  return base.documents[0];
};

beforeAll(async () => {
  site = await TestSite.start();
  const account = app.cloud.state.addAccount({ wallet: app.cloud.state.addWallet() });
  base = app.cloud.state.knowledgeOf(account).addBase("物流与报关");
  await app.press("Sign in");
  await reloadedBy(app.page, () => submitPassword(app.page, account));
  await app.sees("hosted-fast");
  // A busy machine may need more than the user would wait.
  await app.page.evaluate(() => {
    const backend = window.__TAVOAGENT_BACKEND__ as NonNullable<typeof window.__TAVOAGENT_BACKEND__>;
    const { renderPage } = backend;
    backend.renderPage = (url) => renderPage(url, 25_000);
  });
  await button("Cloud knowledge").click();
  await button("物流与报关").click();
});
afterAll(() => site.stop());

test("the model puts a page in order, and the user has the last word", async () => {
  const url = site.page(
    "/customs",
    `<title>德国清关指南 | 外贸百科</title>${menu}<article>${article}</article>`,
  );
  const written = ["发票必须写明 HS 编码。".repeat(37), "原产地证明由贸促会签发。".repeat(20)];
  app.model.play([`德国清关要点\n${written.join("\n---\n")}`]);
  await readWith("Organise with AI", url);
  await app.sees("Organised by the assistant");
  const sent = JSON.stringify(app.model.requests.at(-1)?.body);
  expect(sent).toContain("商业发票需要提前确认");
  expect(sent).not.toContain("购物车");

  await sections().first().fill("  ");
  await app.page.getByLabel("Title").fill("德国清关 2026");
  const document = await takeOver();
  expect(document).toMatchObject({ title: "德国清关 2026", sourceUrl: url, chunks: [written[1]] });
});

test("a page that a script fills is read without the model, or when the model fails", async () => {
  const url = site.page(
    "/app",
    `<title>清关</title><main></main><script>document.querySelector("main").innerHTML = ${JSON.stringify(article)}</script>`,
  );
  await readWith("Extract as it is", url);
  await app.sees("Original paragraphs");
  expect(app.model.requests).toHaveLength(1);
  const read = (await takeOver())?.chunks.join();
  expect(read).toContain("原产地证明需要提前确认");
  expect(read).toContain("$5 each\nTB-105 | | 4.20 |\nTB-111 | 29.10 | 8⁶⁰ |");

  // The last runs out of room in the middle of the page.
  const failures: Script[] = [{ status: 500 }, { steps: ["清关\n商业发票需要提前确认"], end: "length" }];
  for (const script of failures) {
    app.model.play(script);
    await readWith("Organise with AI", url);
    await app.sees("The assistant could not");
    expect((await takeOver())?.chunks.join()).toContain("装箱单需要提前确认");
  }
});

test("closing the dialog stops the model", async () => {
  const url = site.page("/long", `<title>清关</title><article>${article}</article>`);
  const forever = Promise.withResolvers<void>();
  app.model.play(["清关", forever.promise]);
  const asked = app.model.requests.length;
  await readWith("Organise with AI", url);
  await expect.poll(() => app.model.requests.length).toBe(asked + 1);
  await button("Cancel").click();
  await expect.poll(() => app.model.requests[asked]?.dropped).toBe(true);
  forever.resolve();
});

test("an HTML file's scripts never run", async () => {
  const script = `globalThis.wasAttacked = true; fetch("${site.origin}/say?text=attacked")`;
  const html = `<title>清关</title><script>${script}</script><img src=x onerror='${script}'>${article}<svg onload='${script}'></svg>`;
  app.model.otherwise = () => ["清关\n发票必须写明 HS 编码。"];
  const file = { name: "清关.HTM", mimeType: "text/html", buffer: Buffer.from(html) };
  await app.page.locator("input[type=file]").setInputFiles(file);
  await app.sees("Organised by the assistant");
  expect(await takeOver()).toMatchObject({ title: "清关", chunks: ["发票必须写明 HS 编码。"] });
  expect(await app.page.evaluate(() => "wasAttacked" in globalThis)).toBe(false);
  expect(site.said).toEqual([]);
});
