import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, test } from "vitest";
import * as notifications from "../../shared/api/notifications.ts";
import { setPreventSleep } from "../../shared/api/system.ts";
import type { MainWindowBridge } from "../../shared/bridge.ts";
import { ASK_TO_QUIT } from "../../shared/pages.ts";
import { hasDbus, TestBus } from "../support/TestBus.ts";
import { TestHost, until } from "../support/TestHost.ts";
import { TestPanel } from "../support/TestPanel.ts";

let host: TestHost;
afterEach(() => host?.dispose());

test.skipIf(!hasDbus)("the tray icon brings the hidden window back, and quits", async () => {
  const bus = await TestBus.start();
  const panel = await TestPanel.start(bus);
  host = await TestHost.start({ window: "headless", env: { DBUS_SESSION_BUS_ADDRESS: bus.address } });
  const page = await host.page();
  expect(
    await page.evaluate(() =>
      (globalThis as unknown as MainWindowBridge).__TAVOAGENT_WINDOW_CHROME__.hasTray(),
    ),
  ).toBe(true);

  const session = await page.context().newCDPSession(page);
  const minimized = async () => {
    const { bounds } = await session.send("Browser.getWindowForTarget");
    return bounds.windowState === "minimized";
  };
  const labels = [...(await panel.menu()).values()] as [string, undefined, string];
  for (const bringBack of [() => panel.click(), () => panel.choose(labels[0])]) {
    await session.send("Page.close");
    await until(minimized);
    await bringBack();
    await until(async () => !(await minimized()));
  }
  // Where something would be lost, the window comes up with a question.
  await page.evaluate((name) => {
    const answers = [true, false];
    Object.assign(globalThis, { [name]: async () => answers.shift() });
  }, ASK_TO_QUIT);
  await session.send("Page.close");
  await until(minimized);
  await panel.choose(labels[2]);
  await until(async () => !(await minimized()));
  const ended = host.ended;
  await panel.choose(labels[2]);
  expect(await ended).toBe(0);
  panel.stop();
  bus.stop();
});

test("the page finds out that notifications are allowed, and they are shown", async () => {
  host = await TestHost.start({ window: "headless" });
  await host.page();
  const notice = { title: " ", body: "Done" };
  expect(
    await host.call(notifications.sendNotification, { ...notice, onlyWhenMinimized: true }),
  ).toMatchObject({
    data: { shown: false, reason: "window-active" },
  });
  await expect
    .poll(() => host.call(notifications.readNotificationPermission, {}))
    .toMatchObject({ data: { status: "granted" } });
  expect(await host.call(notifications.sendNotification, notice)).toMatchObject({ data: { shown: true } });
  expect(readFileSync(join(host.dataDirectory, "notification-permission.json"), "utf8")).toBe(
    '{"status":"granted"}',
  );
});

test.runIf(process.platform === "linux")(
  "the computer stays awake as long as it is asked to, and no longer than the program",
  async () => {
    const programs = mkdtempSync(join(tmpdir(), "tavo-programs-"));
    const held = join(programs, "held");
    // Runs the command behind the options, as the system's own program does, and notes each begin and end.
    const inhibit = `#!/bin/sh\nwhile [ "\${1#--}" != "$1" ]; do shift; done\necho begin >> ${held}; "$@"; echo end >> ${held}\n`;
    writeFileSync(join(programs, "systemd-inhibit"), inhibit, { mode: 0o700 });
    host = await TestHost.start({ env: { PATH: `${programs}:${process.env.PATH}` } });
    const ask = async (enabled: boolean) =>
      (await host.call(setPreventSleep, { enabled })) as { data: unknown };
    for (const enabled of [false, true, true, false, false, true]) {
      expect((await ask(enabled)).data).toEqual({ enabled, active: enabled });
    }
    await host.quit();
    expect(readFileSync(held, "utf8")).toBe("begin\nend\n".repeat(2));
    rmSync(programs, { recursive: true, maxRetries: 5 });
  },
);
