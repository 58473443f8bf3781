import { type ChildProcess, spawn } from "node:child_process";
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { type Browser, chromium, type Page } from "playwright-core";
import type { ApiEnvelope, ApiRoute } from "../../shared/api/route.ts";
import { PATIENCE_MS } from "./patience.ts";

const root = join(import.meta.dirname, "..", "..");
const nodeProgram = join(
  root,
  "node_modules",
  "node",
  "bin",
  process.platform === "win32" ? "node.exe" : "node",
);

/** The tested program's: `npm run windows` has it on another system than the test. */
export const hostPlatform = process.env.TAVO_TEST_LAUNCHER ? "win32" : process.platform;

const shared = globalThis as { hostsInUse?: Set<TestHost> };
shared.hostsInUse ??= new Set();
/** Of the whole process: the test runner has modules of its own. One that crashes stays until the test gives it up. */
export const { hostsInUse } = shared;

export interface TestHostOptions {
  /** Without a window unless the test needs the page. */
  window?: "headless" | "none" | "web";
  /** Of an installed build, or of another system, to start in the place of the sources. */
  launcher?: string;
  /** The home of an earlier host, to start again on what it left. */
  home?: string;
  env?: Record<string, string>;
  args?: string[];
}

/** The whole program in a home folder of its own, as a user's computer would run it. */
export class TestHost {
  readonly home: string;
  readonly apiBase: string;
  readonly apiToken: string;
  readonly #process: ChildProcess;
  readonly #output: string[];
  #browser: Browser | undefined;

  private constructor(
    home: string,
    process: ChildProcess,
    output: string[],
    api: { apiBase: string; apiToken: string },
  ) {
    this.home = home;
    this.#process = process;
    this.#output = output;
    this.apiBase = api.apiBase;
    this.apiToken = api.apiToken;
  }

  static async start({
    window = "none",
    home,
    env,
    args = [],
    launcher = process.env.TAVO_TEST_LAUNCHER,
  }: TestHostOptions = {}): Promise<TestHost> {
    const folder = home ?? mkdtempSync(join(tmpdir(), "tavo-test-"));
    // An earlier window's port; `page` waits for the new one.
    rmSync(portFileOf(folder), { force: true });
    const child = spawnHost(
      folder,
      [`--window=${window}`, "--api-port=0", "--window-debug-port=0", ...args],
      env,
      launcher,
    );
    const output: string[] = [];
    child.stdout?.on("data", (text) => output.push(String(text)));
    child.stderr?.on("data", (text) => output.push(String(text)));
    // A host whose API never answers is ended, and fails below with what it has written.
    const limit = setTimeout(() => child.kill("SIGKILL"), PATIENCE_MS);
    const api = await new Promise<{ apiBase: string; apiToken: string }>((resolve, reject) => {
      child.on("message", (message) => resolve(message as { apiBase: string; apiToken: string }));
      child.once("exit", (code, signal) =>
        reject(new Error(`The host ended with ${signal ?? `code ${code}`}:\n${output.join("")}`)),
      );
    }).finally(() => clearTimeout(limit));
    const host = new TestHost(folder, child, output, api);
    hostsInUse.add(host);
    return host;
  }

  /** Keeps what its windows show and what it has said; gives the last of both in short lines. */
  async keepEvidence(folder: string): Promise<string[]> {
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, "host.log"), this.output);
    const pages = this.#browser?.contexts().flatMap((context) => context.pages()) ?? [];
    // A page that no longer draws must not hold up the other tests.
    const timeout = 10_000;
    const shots = pages.map((page, index) =>
      page.screenshot({ path: join(folder, `window-${index + 1}.png`), timeout }),
    );
    const texts = pages.map((page) => page.locator("body").innerText({ timeout }));
    const shown = await Promise.all(texts.map((text) => text.catch(String)));
    await Promise.allSettled(shots);
    const logs = join(this.dataDirectory, "logs");
    if (existsSync(logs)) cpSync(logs, join(folder, "logs"), { recursive: true });
    const days = existsSync(logs) ? readdirSync(logs) : [];
    const log = days.map((day) => readFileSync(join(logs, day), "utf8")).join("");
    // The log has the pages' lines too, each with its time, but not what the host says as it crashes.
    const others = this.output.split("\n").filter((line) => !log.includes(line));
    const said = [...log.trimEnd().split("\n"), ...others].map((line) => line.slice(0, 200));
    return [...said.slice(-40), ...shown.map((text) => `Shown: …${text.replace(/\s+/g, " ").slice(-1000)}`)];
  }

  /** Everything the host has written to its terminal. */
  get output(): string {
    return this.#output.join("");
  }

  /** For page modules that run in Node: only browsers know the names below "localhost" by which pages call. */
  get apiBaseInNode(): string {
    return this.apiBase.replace("127.0.0.1", "localhost");
  }

  /** The exit code, once the host has ended by itself. */
  get ended(): Promise<number | null> {
    return new Promise((resolve) => this.#process.once("exit", resolve));
  }

  get pid(): number {
    return this.#process.pid as number;
  }

  get dataDirectory(): string {
    return dataDirectoryOf(this.home);
  }

  /** Of the browser that shows its windows. */
  get browserPid(): number {
    // A link whose target ends with the id.
    const lock = readlinkSync(join(this.dataDirectory, "window", "SingletonLock"));
    return Number(lock.split("-").at(-1));
  }

  /** The main window's page, once its root stands, and as for a user who has closed the first-run guide. */
  async page({ keepsGuide = false } = {}): Promise<Page> {
    const portFile = portFileOf(this.home);
    await until(() => existsSync(portFile) && readFileSync(portFile, "utf8").includes("\n"));
    const [port] = readFileSync(portFile, "utf8").split("\n");
    const address = `http://127.0.0.1:${port}`;
    this.#browser = await chromium.connectOverCDP(address, { noDefaults: true, timeout: PATIENCE_MS });
    this.#browser.contexts()[0]?.setDefaultTimeout(PATIENCE_MS);
    // The browser may open its port before its window.
    const pages = () => this.#browser?.contexts().flatMap((context) => context.pages()) ?? [];
    await until(() => pages().length > 0);
    const [page] = pages() as [Page];
    // With a listener Playwright leaves the page's questions to the host.
    page.on("dialog", () => {});
    await page.waitForFunction(() => (globalThis as { __tavoRootMounted?: boolean }).__tavoRootMounted);
    if (!keepsGuide) await page.waitForFunction(closeGuide);
    return page;
  }

  /** Lets go of the window's page, which goes on; `page` gives it anew. */
  async detach(): Promise<void> {
    await this.#browser?.close();
  }

  /** Lets `page` wait for the window of the version that this host is about to restart into. */
  expectNewWindow(): void {
    rmSync(portFileOf(this.home));
  }

  /** Calls a route of the API and gives the envelope with its HTTP status. */
  async call<Input extends object, Answer>(
    { method, path, inputIn }: ApiRoute<Input, Answer>,
    input: Input,
  ): Promise<ApiEnvelope<Answer> & { status: number }> {
    const rest = { ...input } as Record<string, unknown>;
    const filled = path.replace(/:(\w+)/g, (_, name: string) => {
      const value = encodeURIComponent(String(rest[name]));
      delete rest[name];
      return value;
    });
    const query = inputIn === "query" ? `?${new URLSearchParams(rest as Record<string, string>)}` : "";
    const answer = await this.fetch(filled + query, {
      method,
      ...(inputIn === "body" && { body: JSON.stringify(rest) }),
    });
    return { ...((await answer.json()) as ApiEnvelope<Answer>), status: answer.status };
  }

  fetch(path: string, init: RequestInit = {}): Promise<Response> {
    const headers = {
      "content-type": "application/json",
      "x-tavoagent-token": this.apiToken,
      ...init.headers,
    };
    return fetch(this.apiBase + path, { ...init, headers });
  }

  /** Ends the host as a user's quit does; gives its exit code. */
  async quit(): Promise<number | null> {
    await this.detach();
    return this.#end("SIGTERM");
  }

  /**
   * Ends the host as a crash does, some moments after the last change: only that may be lost. With its browser, as
   * Windows does when it shuts down.
   */
  async kill({ withBrowser = false } = {}): Promise<void> {
    const pages = this.#browser?.contexts().flatMap((context) => context.pages()) ?? [];
    const stored = pages.map((page) => page.evaluate(() => window.__TAVOAGENT_STORAGE_COPY__?.renew()));
    // A page may hang, or wait for an answer itself.
    await Promise.race([Promise.allSettled(stored), delay(2000)]);
    const ended = this.#end("SIGKILL");
    if (withBrowser) process.kill(this.browserPid, "SIGKILL");
    await ended;
  }

  /** Quits and removes the home folder: for the end of a test. */
  async dispose(): Promise<void> {
    await this.quit();
    rmSync(this.home, { recursive: true, force: true, maxRetries: 5 });
  }

  async #end(signal: NodeJS.Signals): Promise<number | null> {
    const { exitCode, signalCode } = this.#process;
    const isOver = exitCode !== null || signalCode !== null;
    const ended = isOver ? exitCode : this.ended;
    if (!isOver) this.#process.kill(signal);
    await ended;
    hostsInUse.delete(this);
    return ended;
  }
}

/** Starts the host as it is, for tests of the start itself. */
export function spawnHost(
  home: string,
  args: string[],
  env: Record<string, string> = {},
  launcher?: string,
): ChildProcess {
  return spawn(
    launcher ?? nodeProgram,
    launcher ? args : [join(root, "host", "main.ts"), `--pages=${process.env.TAVO_TEST_PAGES}`, ...args],
    {
      stdio: ["ignore", "pipe", "pipe", "ipc"],
      env: environmentOf(home, env),
    },
  );
}

/** Runs in the page. The guide reads the mark in the very step in which it opens: it stands now, or never will. */
function closeGuide(): boolean {
  localStorage.setItem("tavo-guide-seen", "1");
  const closeButton = document.querySelector<HTMLElement>("[data-guide] ~ button");
  closeButton?.click();
  return !closeButton;
}

/** The variables that keep a process of the program inside a home folder. */
export function environmentOf(home: string, env: Record<string, string>): NodeJS.ProcessEnv {
  return {
    ...process.env,
    HOME: home,
    USERPROFILE: home,
    TAVOAGENT_DATA_DIR: dataDirectoryOf(home),
    // As `npm start` does: without it each start loads a compiler for its first file.
    NODE_COMPILE_CACHE: join(root, ".cache", "compiled"),
    // Whoever runs the tests keeps his own keyring and tray to himself.
    DBUS_SESSION_BUS_ADDRESS: "unix:path=/nowhere",
    // Each page asks for this list as it starts, and no test talks to the world outside.
    TAVOAGENT_VENDOR_HOSTS: "openrouter.ai=http://127.0.0.1:9",
    // Every run would start it, and the browser of the tabs.
    TAVOAGENT_AGENT_BROWSER: "none",
    ...env,
  };
}

/** Loads the page anew and waits until the splash has left: it takes every mouse event while it stands. */
export async function reload(page: Page): Promise<void> {
  await Promise.all([page.waitForEvent("load"), page.evaluate(() => location.reload())]);
  await page.locator("#tavo-boot:not(.is-leaving)").waitFor({ state: "detached" });
}

function dataDirectoryOf(home: string): string {
  return join(home, "data");
}

function portFileOf(home: string): string {
  return join(dataDirectoryOf(home), "window", "DevToolsActivePort");
}

export async function until(condition: () => unknown, limitMs = PATIENCE_MS): Promise<void> {
  const end = Date.now() + limitMs;
  while (!(await condition())) {
    if (Date.now() > end) throw new Error(`Not reached within ${limitMs} ms: ${condition}`);
    await delay(20);
  }
}
