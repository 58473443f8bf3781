import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { accessibilityFaults } from "../support/accessibility.ts";
import { openChatWindow, sendMessage } from "../support/chatWindow.ts";
import { holdTimers } from "../support/holdTimers.ts";
import type { ModelServer } from "../support/modelServer/ModelServer.ts";
import type { TestHost } from "../support/TestHost.ts";

const address = "purchasing.department@hoabinh-hardware.example";
const answer = `Three buyers fit:

| Company | Country | Contact | Mail | Main goods | Yearly volume |
|---|---|---|---|---|--:|
| Hoa Binh Hardware Import and Export | 越南 | Nguyen Van An | ${address} | 手动工具、紧固件 | USD 820,000 |
| Müller Werkzeughandel GmbH | 德国 | Jürgen Müller | einkauf@mueller.example | Hand tools | USD 460,000 |

| Item | Lamp | Pieces | Price | Amount |
|---|---|--:|--:|--:|
| PL-2401 | Pendant lamp, brushed aluminium, with a textile cable | 500 | USD 12.80 | USD 6,400.00 |

- [x] Find buyers
- [ ] Write to them

\`\`\`ts
const price = ${"quantity * 12 + ".repeat(20)}0;
\`\`\`

That is all.`;

let model: ModelServer;
let host: TestHost;
let page: Page;

beforeAll(async () => {
  ({ model, host, page } = await openChatWindow());
  model.play([{ thinking: "Who buys hand tools?" }, answer]);
  await sendMessage(page, "Find buyers");
  await page.getByText("That is all.").waitFor();
  await button("Stop").waitFor({ state: "detached" });
});
afterAll(async () => {
  await host.dispose();
  await model.stop();
});

const button = (name: string) => page.getByRole("button", { name, exact: true }).first();

test("a table of six columns shows whole in a wide window, prices in a small one, and no mail address breaks", async () => {
  await page.setViewportSize({ width: 1600, height: 900 });
  const hidden = () =>
    page
      .locator(".table-frame")
      .evaluateAll((frames) => frames.map(({ scrollWidth, clientWidth }) => scrollWidth - clientWidth));
  await expect.poll(hidden).toEqual([0, 0]);
  await page.setViewportSize({ width: 900, height: 800 });
  await expect.poll(hidden).toEqual([expect.toSatisfy((width) => width > 0), 0]);
  expect(await page.getByText(address).evaluate((link) => link.getClientRects().length)).toBe(1);
});

test("axe-core finds nothing in a conversation, in the settings and on the first page", async () => {
  await page.locator(".task-header").click();
  expect(await accessibilityFaults(page)).toEqual([]);
  await button("Settings").click();
  await button("Add provider").waitFor();
  expect(await accessibilityFaults(page)).toEqual([]);
  await button("Close").click();
  await button("New chat").click();
  expect(await accessibilityFaults(page)).toEqual([]);
});

test("the keyboard deletes a conversation and brings it back, and edits a message at its end", async () => {
  const row = page.getByRole("navigation").getByRole("button", { name: "Find buyers" });
  // A deletion can be taken back for five seconds, which a slow machine may need to get there.
  await holdTimers(page, 5_000);
  await row.press("Enter");
  await page.locator(".composer-editor:focus").waitFor();
  await row.press("Tab");
  await page.keyboard.press("Tab");
  await page.keyboard.press("Enter");
  await page.locator("[role=alert] button:focus").waitFor();
  await page.keyboard.press("Enter");
  await page.locator(".user-bubble").hover();
  await page.locator(".message-actions").getByRole("button", { name: "Edit" }).click();
  await page.keyboard.type(" in Peru");
  expect(await page.getByRole("textbox", { name: "Edit" }).inputValue()).toBe("Find buyers in Peru");
});
