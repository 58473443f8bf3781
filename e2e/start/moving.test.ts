import { copyFileSync, mkdirSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { createSchedule } from "../../shared/api/schedules.ts";
import { allRest, openChatWindow, sendMessage } from "../support/chatWindow.ts";
import { answeredBy } from "../support/connectModel.ts";
import { hostPlatform, TestHost } from "../support/TestHost.ts";

const ICON = join(import.meta.dirname, "..", "..", "icon", "tavo-tray.png");

test("on another computer, chats go on with their files, and tasks run in their folders", async ({
  skip,
}) => {
  skip(hostPlatform !== process.platform, "dropped files keep the paths of this system");
  let { model, host, page } = await openChatWindow();
  onTestFinished(async () => {
    await host.dispose();
    await model.stop();
  });
  const press = (name: string) => page.getByRole("button", { name, exact: true }).first().click();
  const lastRequest = () => JSON.stringify(model.requests.at(-1)?.body);
  model.otherwise = () => ["It costs 3.85 USD."];

  for (const name of ["samples", "报表"]) mkdirSync(join(host.home, "Desktop", name), { recursive: true });
  const files = ["prices.md", "lamp.png", "samples"].map((name) => join(host.home, "Desktop", name));
  writeFileSync(files[0] as string, "Thermos: 3.85 USD");
  copyFileSync(ICON, files[1] as string);
  const devTools = await page.context().newCDPSession(page);
  for (const type of ["dragEnter", "dragOver", "drop"] as const) {
    const data = { items: [], files, dragOperationsMask: 1 };
    await devTools.send("Input.dispatchDragEvent", { type, x: 600, y: 300, data });
  }
  await page.getByRole("button", { name: "Remove “samples”" }).waitFor();
  await sendMessage(page, "What does the thermos cost?");
  await page.getByText("It costs 3.85 USD.").waitFor();
  await allRest(page);
  await host.call(createSchedule, {
    name: "Weekly report",
    prompt: "Sum up the week",
    schedule: { frequency: "manual" },
    workspacePath: join(host.home, "Desktop", "报表"),
  });

  // Data of a version that did not note where it lay, and then of this one.
  for (const hasNote of [false, true]) {
    await host.quit();
    if (!hasNote) rmSync(join(host.dataDirectory, "places.json"));
    const former = host.home;
    renameSync(former, `${former}-new`);
    host = await TestHost.start({ window: "headless", home: `${former}-new`, env: answeredBy(model) });
    page = await host.page();

    await page.getByText("What does the thermos cost?").first().click();
    await page.getByRole("main").getByRole("button", { name: "prices.md", exact: true }).click();
    await page.getByText("Thermos: 3.85 USD").waitFor();
    const picture = page.locator(".message-list img").first();
    await expect
      .poll(() => picture.evaluate((image: HTMLImageElement) => image.naturalWidth))
      .toBeGreaterThan(0);
    await sendMessage(page, "And ten of them?");
    await expect.poll(lastRequest).toContain("And ten of them?");
    expect(lastRequest()).toContain(join(host.home, "Desktop", "samples"));
    expect(lastRequest()).not.toContain(`${basename(former)}/`);
    await allRest(page);

    await press("Scheduled tasks");
    await press("Weekly report");
    await press("Run now");
    await expect.poll(lastRequest).toContain("Sum up the week");
    expect(lastRequest()).toContain(join(host.home, "Desktop", "报表"));
    await allRest(page);
  }
});
