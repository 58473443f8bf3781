import { mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test, vi } from "vitest";
import { BROWSER_ACTIONS } from "../../host/browser/automation/browserActions.ts";
import { ChatClient } from "../support/ChatClient.ts";
import { ModelServer } from "../support/modelServer/ModelServer.ts";
import { TestDisplay } from "../support/TestDisplay.ts";
import { TestHost, until } from "../support/TestHost.ts";
import { BrowserAgent } from "./support/BrowserAgent.ts";
import { TestSite } from "./support/TestSite.ts";
import { Workshop } from "./support/Workshop.ts";

// A browser starts in these, and each action takes a while.
vi.setConfig({ testTimeout: 240_000 });

const display = await TestDisplay.start();
afterAll(() => display.stop());

/** Those that were started with this home folder, by whomever. */
function processesOf(home: string): string[] {
  return readdirSync("/proc").flatMap((id) => {
    try {
      const isOurs = readFileSync(`/proc/${id}/environ`, "utf8").includes(home);
      return isOurs ? readFileSync(`/proc/${id}/cmdline`, "utf8").replaceAll("\0", " ") : [];
    } catch {
      // No process, or one that has just ended.
      return [];
    }
  });
}

test.runIf(process.platform === "linux").concurrent.each(["the browser of the tabs", "a window of its own"])(
  "without a panel, the outside program does every action in %s, and is gone after the quit",
  async (place) => {
    const [site, model] = await Promise.all([TestSite.start(), ModelServer.start()]);
    const workshop = new Workshop(site);
    const isAttached = place === "the browser of the tabs";
    // Longer than the path of a socket may be.
    const home = join(
      mkdtempSync(join(tmpdir(), "tavo-test-")),
      "a folder with a very long name ".repeat(4).trim(),
    );
    mkdirSync(join(home, "data"), { recursive: true });
    // In the place of the folder that the browser of the tabs needs.
    if (!isAttached) writeFileSync(join(home, "data", "views"), "");
    const host = await TestHost.start({ home, env: { TAVOAGENT_AGENT_BROWSER: "", DISPLAY: display.name } });
    try {
      const agent = await BrowserAgent.start(new ChatClient(host, model), model);
      const done = await workshop.tryEverything(agent, isAttached ? undefined : () => {});
      expect(done.sort()).toEqual([...BROWSER_ACTIONS].sort());
      await agent.finish();
      const configuration = readFileSync(join(home, "data", "browser", "agent-browser.json"), "utf8");
      expect(Object.keys(JSON.parse(configuration))).toEqual(
        isAttached ? ["$schema", "session", "cdp"] : ["$schema", "session", "headed", "profile", "restore"],
      );
    } finally {
      await host.dispose();
      await Promise.all([site.stop(), model.stop(), workshop.remove()]);
    }
    await until(() => processesOf(home).length === 0).catch(() => expect(processesOf(home)).toEqual([]));
  },
);
