import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { runtimeName } from "../../host/tools/mcp/McpRuntimeCatalog.ts";
import { openChatWindow, sendMessage } from "../support/chatWindow.ts";
import { hostPlatform, reload } from "../support/TestHost.ts";
import { everythingServer } from "../tools/support/mcpServers.ts";

let window: Awaited<ReturnType<typeof openChatWindow>>;

beforeAll(async () => {
  window = await openChatWindow();
});
afterAll(async () => {
  await window.host.dispose();
  await window.model.stop();
});

test("a picture from an MCP server stands in the answer, also later, and a delivered file once and under its link", async ({
  skip,
}) => {
  skip(hostPlatform !== process.platform, "the server runs on this system");
  const { model, page } = window;
  const server = everythingServer("demo");
  const tool = { server: runtimeName(server), tool: "get-tiny-image" };
  const path = "报价 资料/quote.csv";
  model.play(
    [{ toolCall: "manage_mcp_server", arguments: { action: "add", ...server } }],
    ["Added."],
    [{ toolCall: "mcp", arguments: tool }],
    [{ toolCall: "write", arguments: { path, content: "chair,4" } }],
    [{ toolCall: "present", arguments: { files: [{ path }] } }],
    [`Here is [the quotation](${path}).`],
  );
  await sendMessage(page, "Add the server");
  await page.getByText("Added.").waitFor();
  await sendMessage(page, "Show me");

  const picture = page.locator(".answer .image-frame img");
  const isDrawn = () => picture.evaluate((image: HTMLImageElement) => image.naturalWidth > 0);
  await expect.poll(isDrawn).toBe(true);
  await page.getByRole("button", { name: "the quotation" }).waitFor();
  expect(await page.locator(".file-chip").count()).toBe(1);
  await page.locator(".file-chip").getByRole("button", { name: "Excel" }).waitFor();

  await reload(page);
  await page.getByRole("button", { name: "Add the server" }).first().click();
  await expect.poll(isDrawn).toBe(true);
  expect(model.refusals).toEqual([]);
});

test("a picture from anywhere on the computer is drawn, also a drawing, and one whose name does not say what it is", async () => {
  const { host, model, page } = window;
  const drawing =
    '<svg xmlns="http://www.w3.org/2000/svg" width="200" height="150"><rect width="200" height="150"/></svg>';
  const pixel =
    "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAQAAAC1HAwCAAAAC0lEQVR42mNk+A8AAQUBAScY42YAAAAASUVORK5CYII=";
  writeFileSync(join(host.home, "sales.svg"), drawing);
  writeFileSync(join(host.home, "stamp"), pixel, "base64");
  model.play(["![Sales](~/sales.svg) ![Stamp](~/stamp)"]);
  await sendMessage(page, "Show me the sales");
  const widthOf = (name: string) =>
    page.getByRole("img", { name }).evaluate((image: HTMLImageElement) => image.naturalWidth);
  await expect.poll(() => Promise.all(["Sales", "Stamp"].map(widthOf))).toEqual([200, 1]);
  // The second press lands beside the picture, which by then is in the middle of the window.
  await page.getByRole("img", { name: "Sales" }).dblclick();
  await page.getByRole("dialog", { name: "Sales" }).getByRole("button", { name: "Close" }).click();
});
