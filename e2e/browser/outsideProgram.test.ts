/*
 * Runs the host on Linux and checks from the outside what its browser work leaves behind. The
 * first test lets an agent go through the browser actions with two arrangements of the data
 * folder, compares downloads and written configuration, and after the quit waits until no process
 * is left. The second looks at listening ports and running programs while the agent browses. Both
 * recognise a host's processes by the path of its home folder, and both stop the host before the
 * servers it talks to.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, readlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { BROWSER_ACTIONS } from "../../host/browser/automation/browserActions.ts";
import { ChatClient } from "../support/ChatClient.ts";
import { ModelServer } from "../support/modelServer/ModelServer.ts";
import { TestDisplay } from "../support/TestDisplay.ts";
import { TestHost, until } from "../support/TestHost.ts";
import { BrowserAgent } from "./support/BrowserAgent.ts";
import { TestSite } from "./support/TestSite.ts";
import { Workshop } from "./support/Workshop.ts";

const display = await TestDisplay.start();
afterAll(() => display.stop());

/** Nothing of what has ended meanwhile. */
function seen<Value>(look: () => Value | Value[]): Value[] {
  try {
    // Wrapping and flattening lets a look return one value or a list, so that callers can chain it
    // in flatMap.
    return [look()].flat() as Value[];
  } catch {
    return [];
  }
}

interface Process {
  folder: string;
  command: string;
}

/** Those that were started with this home folder, by whomever. A browser writes over its environment. */
function processesOf(home: string): Process[] {
  return readdirSync("/proc")
    .map((id) => join("/proc", id))
    .flatMap((folder) => {
      const read = (name: string) => readFileSync(join(folder, name), "utf8").replaceAll("\0", " ");
      // Both are read in one look, so a process that ends between the two reads is left out whole.
      // The kernel separates the entries with NUL, which becomes a space here.
      return seen(() => ({ folder, command: read("cmdline"), environment: read("environ") }));
    })
    .filter(({ command, environment }) => (command + environment).includes(home));
}

/** Where they can be reached by every account of the computer. */
function openPorts(home: string): number[] {
  const files = processesOf(home)
    .flatMap(({ folder }) => seen(() => readdirSync(join(folder, "fd")).map((id) => join(folder, "fd", id))))
    .flatMap((file) => seen(() => readlinkSync(file)));
  const rows = ["tcp", "tcp6"].flatMap((table) => readFileSync(`/proc/net/${table}`, "utf8").split("\n"));
  const ports = rows.flatMap((row) => {
    // An address such as 0100007F:1F90 gives port 0x1F90 = 8080. State 0A is a listening socket,
    // and the inode in the tenth column ties the row to a descriptor that links to socket:[inode].
    // Heading and blank rows lack that state and drop out.
    const [, address = "", , state, , , , , , inode] = row.trim().split(/\s+/);
    const isOpen = state === "0A" && files.includes(`socket:[${inode}]`);
    return isOpen ? Number.parseInt(address.split(":")[1] ?? "", 16) : [];
  });
  // A program that listens on IPv4 and IPv6 has the same port in both tables.
  return [...new Set(ports)];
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
      const done = await workshop.tryEverything(
        agent,
        isAttached ? undefined : () => workshop.file("clicked.csv"),
      );
      // The list of actions is copied before sorting, because sort would reorder the imported
      // array itself.
      expect(done.sort()).toEqual([...BROWSER_ACTIONS].sort());
      await agent.finish();
      // A window of its own does not tell the name.
      expect(readdirSync(join(home, "Downloads"))).toEqual([isAttached ? "报表.csv" : "download"]);
      const configuration = readFileSync(join(home, "data", "browser", "agent-browser.json"), "utf8");
      expect(Object.keys(JSON.parse(configuration))).toEqual(
        isAttached ? ["$schema", "session", "cdp"] : ["$schema", "session", "headed", "profile", "restore"],
      );
    } finally {
      await host.dispose();
      await Promise.all([site.stop(), model.stop(), workshop.remove()]);
    }
    // Processes may take a moment to end. If the wait gives up, the second look fails with the
    // folders and commands of those left, which says more than a timeout.
    await until(() => processesOf(home).length === 0).catch(() => expect(processesOf(home)).toEqual([]));
  },
);

test.runIf(process.platform === "linux").each(["none", "headless"] as const)(
  "while the agent browses (window: %s), no port is open but the API's, and no program runs that has nothing to do",
  async (window) => {
    const [site, model] = await Promise.all([TestSite.start(), ModelServer.start()]);
    const host = await TestHost.start({
      window,
      env: { TAVOAGENT_AGENT_BROWSER: "" },
      // As a user starts it.
      args: ["--window-debug-port="],
    });
    try {
      const agent = await BrowserAgent.start(new ChatClient(host, model), model);
      await agent.act({ action: "open", url: site.page("/stock", "Bolts") });
      expect(await agent.call({ action: "read" })).toContain("Bolts");
      // Equality is meant: a debugging port opened for the browser would be a second entry and
      // fail the test.
      expect(openPorts(host.home)).toEqual([Number(new URL(host.apiBase).port)]);
      const isOutsideUsed = processesOf(host.home).some(({ command }) => command.includes("agent-browser"));
      expect(isOutsideUsed).toBe(window === "none");
      await agent.finish();
    } finally {
      await host.dispose();
      await Promise.all([site.stop(), model.stop()]);
    }
  },
);
