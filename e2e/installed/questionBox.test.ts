import { expect, onTestFinished, test, vi } from "vitest";
import { askQuestion } from "../../desktop/system/questionBox.ts";
import { lacks } from "../support/systemPackages.ts";
import { TestDisplay } from "../support/TestDisplay.ts";

// Each has a screen of its own: a search for a window fails when another one just closes.
test.skipIf(lacks("xvfb", "openbox", "xdotool", "zenity")).each([
  ["Return", true],
  ["Escape", false],
])("the question box answers %s with %s", async (key, expected) => {
  const display = await TestDisplay.start();
  onTestFinished(() => {
    vi.unstubAllEnvs();
    display.stop();
  });
  vi.stubEnv("DISPLAY", display.name);
  vi.stubEnv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/nowhere");
  const title = `Press ${key}`;
  const answer = askQuestion({ title, message: "需要 <Python>", detail: "…", accept: "是", refuse: "否" });
  const box = await display.act("search", "--sync", "--onlyvisible", "--name", title);
  await display.act("windowactivate", "--sync", box, "key", key);
  expect(await answer).toBe(expected);
});
