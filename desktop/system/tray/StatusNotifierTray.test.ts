import { join } from "node:path";
import { expect, test } from "vitest";
import { hasDbus, TestBus } from "../../../e2e/support/TestBus.ts";
import { until } from "../../../e2e/support/TestHost.ts";
import { TestPanel } from "../../../e2e/support/TestPanel.ts";
import { StatusNotifierTray } from "./StatusNotifierTray.ts";

test.skipIf(!hasDbus)("a panel that starts later shows icon and menu, and its clicks arrive", async () => {
  const bus = await TestBus.start();
  process.env.DBUS_SESSION_BUS_ADDRESS = bus.address;
  const events: string[] = [];
  const tray = await StatusNotifierTray.open({
    id: "example",
    tooltip: "Example",
    png: join(import.meta.dirname, "../../../icon/tavo-tray.png"),
    ico: "",
    menu: [
      { label: "Show_it", choose: () => events.push("show") },
      null,
      { label: "Quit", choose: () => events.push("quit") },
    ],
    onClick: () => events.push("click"),
    onSessionEnd: () => events.push("session end"),
  });
  expect(tray?.visible).toBe(false);

  const panel = await TestPanel.start(bus);
  await until(() => tray?.visible);
  const { Title, IconPixmap } = await panel.icon();
  expect(Title).toBe("Example");
  const [[width, height, pixels]] = IconPixmap as [[number, number, Buffer]];
  expect(pixels.length).toBe(width * height * 4);
  const pixel = (x: number, y: number) => [...pixels.subarray((y * width + x) * 4).subarray(0, 4)];
  expect(pixel(0, 0)).toEqual([0, 0, 0, 0]);
  expect(pixel(width / 2, 4)).toEqual([0xff, 0x2f, 0x55, 0xc8]);

  // A single underscore would mark the letter that chooses the entry.
  expect([...(await panel.menu()).values()]).toEqual(["Show__it", undefined, "Quit"]);
  await panel.choose("Quit");
  await panel.click();
  expect(events).toEqual(["quit", "click"]);

  panel.stop();
  await tray?.close();
  bus.stop();
});
