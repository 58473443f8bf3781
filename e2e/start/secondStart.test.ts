import { once } from "node:events";
import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Readable } from "node:stream";
import { text } from "node:stream/consumers";
import { expect, onTestFinished, test } from "vitest";
import { askRunningCopy } from "../../host/app/secondStart.ts";
import { comeForward, hideWindow } from "../../shared/api/window.ts";
import { FLUSH_PAGE } from "../../shared/pages.ts";
import { freePort } from "../support/freePort.ts";
import { spawnHost, TestHost } from "../support/TestHost.ts";

/** Gives its exit code and what it said. */
async function startBeside(port: number, home: string): Promise<[code: number | null, output: string]> {
  const copy = spawnHost(home, ["--window=headless", `--api-port=${port}`]);
  const output = text(copy.stderr as Readable);
  const [code] = await once(copy, "exit");
  return [code, await output];
}

test("of two copies started at the same moment one runs, and the other touches nothing", async () => {
  const port = await freePort();
  const homes = [1, 2].map(() => mkdtempSync(join(tmpdir(), "tavo-second-")));
  const copies = homes.map((home) => {
    const copy = spawnHost(home, ["--window=none", `--api-port=${port}`]);
    let output = "";
    copy.stderr?.on("data", (text) => {
      output += text;
    });
    const listening = new Promise<"listening">((resolve) => copy.once("message", () => resolve("listening")));
    // Its last words may come after it has gone.
    const ended = new Promise<number | null>((resolve) => copy.once("close", resolve));
    return { home, copy, ended, outcome: Promise.race([listening, ended]), output: () => output };
  });
  try {
    const outcomes = await Promise.all(copies.map(({ outcome }) => outcome));
    expect(outcomes.toSorted()).toEqual([1, "listening"]);
    const refused = copies[outcomes.indexOf(1)];
    expect(refused?.output()).toMatch(/TavoAgent (?:已在运行|is already running)/);
    expect(readdirSync(refused?.home ?? "")).toEqual([]);
  } finally {
    for (const { copy } of copies) copy.kill();
    await Promise.all(copies.map(({ ended }) => ended));
    for (const home of homes) rmSync(home, { recursive: true, force: true, maxRetries: 5 });
  }
});

test("a second start brings the first one's window back, which nobody else can do", async () => {
  const host = await TestHost.start({ window: "headless" });
  try {
    const page = await host.page();
    const browser = await page.context().newCDPSession(page);
    const state = async () => (await browser.send("Browser.getWindowForTarget")).bounds.windowState;
    await host.call(hideWindow, {});
    await expect.poll(state).toBe("minimized");
    const port = Number(new URL(host.apiBase).port);
    const another = mkdtempSync(join(tmpdir(), "tavo-second-"));
    onTestFinished(() => rmSync(another, { recursive: true, maxRetries: 5 }));
    expect(await startBeside(port, another)).toEqual([0, expect.stringContaining("(hidden)")]);
    expect([(await host.fetch(comeForward.path)).status, await state()]).toEqual([403, "minimized"]);
    expect(await startBeside(port, host.home)).toEqual([0, expect.stringContaining("(shown)")]);
    await expect.poll(state).toBe("normal");
  } finally {
    await host.dispose();
  }
});

test("a start while the first copy is still ending takes its place", async () => {
  const host = await TestHost.start({ window: "headless" });
  const page = await host.page();
  const { ended } = host;
  await page.evaluate((name) => {
    const save = () => {
      Object.assign(globalThis, { isSaving: true });
      return new Promise((saved) => setTimeout(saved, 3000));
    };
    Object.assign(globalThis, { [name]: save });
  }, FLUSH_PAGE);
  process.kill(host.pid, "SIGTERM");
  await page.waitForFunction(() => "isSaving" in globalThis);
  const next = spawnHost(host.home, ["--window=none", `--api-port=${new URL(host.apiBase).port}`]);
  const end = once(next, "exit");
  try {
    const [outcome] = await Promise.race([once(next, "message"), end]);
    expect(outcome).toMatchObject({ type: "listening" });
    expect(await ended).toBe(0);
  } finally {
    next.kill();
    await end;
    await host.dispose();
  }
});

test("a copy that does not answer is not taken for another program", async () => {
  const server = createServer(() => {}).listen(0, "127.0.0.1");
  await once(server, "listening");
  expect(await askRunningCopy((server.address() as AddressInfo).port, tmpdir(), 100)).toBe("hidden");
  server.closeAllConnections();
  server.close();
});

test("where another program has the port, a start names it", async () => {
  const server = createServer((_, response) => response.end("<h1>Printer</h1>")).listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  const home = mkdtempSync(join(tmpdir(), "tavo-second-"));
  const [code, output] = await startBeside(port, home);
  server.close();
  rmSync(home, { recursive: true, maxRetries: 5 });
  expect([code, output]).toEqual([0, expect.stringMatching(new RegExp(`(?:端口|port) ${port}`))]);
});
