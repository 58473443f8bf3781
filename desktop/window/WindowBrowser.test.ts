import { existsSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import { WindowBrowser } from "./WindowBrowser.ts";

// The faked clock leaves these timers alone.
vi.mock("node:timers/promises", async (load) => ({
  ...(await load<object>()),
  setTimeout: (ms: number, value: unknown) => new Promise((next) => setTimeout(next, ms, value)),
}));

test.runIf(process.platform === "linux")(
  "a browser that was starting when the computer went to sleep shows its window after it has woken",
  async () => {
    const folder = mkdtempSync(join(tmpdir(), "tavo-browser-"));
    const file = (name: string) => join(folder, name);
    const params = { sessionId: "session", targetInfo: { targetId: "page", type: "page" } };
    const shown = JSON.stringify({ method: "Target.attachedToTarget", params });
    const script = `#!/bin/sh
touch '${file("begun")}'
until [ -e '${file("woken")}' ]; do sleep 0.05; done
printf '${shown}\\0' >&4
grep -zqm1 Browser.close <&3
`;
    writeFileSync(file("browser"), script, { mode: 0o755 });
    vi.useFakeTimers({ toFake: ["setTimeout"] });
    const options = { program: file("browser"), profile: file("profile"), headless: true };
    const browser = new WindowBrowser(options, "Test");
    onTestFinished(async () => {
      vi.useRealTimers();
      await browser.close();
      rmSync(folder, { recursive: true, maxRetries: 5 });
    });
    const opened = browser.start({ url: "https://app.example.localhost/", width: 800, height: 600 });
    while (!existsSync(file("begun"))) await setImmediate();
    // On waking, each timer that is due runs once.
    vi.advanceTimersToNextTimer();
    writeFileSync(file("woken"), "");
    expect(await opened).toMatchObject({ targetId: "page" });
  },
);
