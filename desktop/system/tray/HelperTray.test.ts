import { expect, test } from "vitest";
import { HelperTray } from "./HelperTray.ts";

test.skipIf(process.platform === "win32")(
  "a helper tells of clicks, of menu entries and of the session's end, and is gone once it is closed",
  async () => {
    const events: string[] = [];
    const script = "echo ready; echo click; echo 2; echo 'session end'; cat; sleep 0.2; exit 0";
    const tray = await HelperTray.open(
      { program: "sh", args: ["-c", script] },
      {
        menu: [
          { label: "Show", choose: () => events.push("show") },
          null,
          { label: "Quit", choose: () => events.push("quit") },
        ],
        onClick: () => events.push("click"),
        onSessionEnd: () => events.push("session end"),
      },
    );
    await expect.poll(() => events).toEqual(["click", "quit", "session end"]);
    expect(tray?.visible).toBe(true);
    await tray?.close();
    expect(tray?.visible).toBe(false);
  },
);
