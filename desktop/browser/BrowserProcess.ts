import { type ChildProcess, spawn } from "node:child_process";
import { readlinkSync } from "node:fs";
import { join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { setTimeout as delay } from "node:timers/promises";
import { DevToolsConnection } from "./DevToolsConnection.ts";
import { turnOffFormOffers } from "./formOffers.ts";

const commonArguments = [
  "--no-first-run",
  "--no-default-browser-check",
  "--disable-background-networking",
  "--disable-component-update",
  "--disable-sync",
  "--disable-default-apps",
  "--disable-domain-reliability",
  "--disable-quic",
  // The profile holds no passwords; asking for the system's key store would only raise a question.
  "--password-store=basic",
  "--use-mock-keychain",
  // The page works on while its window is hidden: schedules, chat channels, running tasks.
  "--disable-background-timer-throttling",
  "--disable-renderer-backgrounding",
  "--disable-backgrounding-occluded-windows",
  // A spare process is for the next tab. Here it starts beside the page's own, slows it, and then holds 80 MB.
  "--disable-features=MediaRouter,OptimizationHints,DialMediaRouteProvider,SpareRendererForSitePerProcess",
];

/** Ended earlier, it may not have written what pages stored. */
const CLOSE_LIMIT_MS = 10_000;

export interface BrowserOptions {
  program: string;
  /** The browser's own data folder; one running browser for each. */
  profile: string;
  headless: boolean;
  /** Opens the DevTools port too. Whoever reaches it controls every page: for tests only. */
  debugPort?: number | undefined;
  arguments: string[];
}

/** One browser of our own, driven over pipes that no other program can reach. */
export class BrowserProcess {
  readonly connection: DevToolsConnection;
  readonly exited: Promise<void>;
  readonly #process: ChildProcess;

  private constructor(process: ChildProcess) {
    this.#process = process;
    const [, , , input, output] = process.stdio;
    this.connection = new DevToolsConnection(input as Writable, output as Readable);
    this.exited = new Promise((resolve) => {
      process.once("exit", () => resolve());
      process.once("error", () => resolve());
    });
  }

  /** Starts the browser before it returns, unless it has to wait. */
  static async launch(options: BrowserOptions): Promise<BrowserProcess> {
    // After a crash of ours the old browser needs a moment to notice. A new one on the same profile would hand
    // its window to the old one and end.
    for (let tries = 0; tries < 50 && isOwned(options.profile); tries++) await delay(100);
    turnOffFormOffers(options.profile);
    const args = [
      "--remote-debugging-pipe",
      `--user-data-dir=${options.profile}`,
      ...commonArguments,
      ...options.arguments,
    ];
    if (options.headless) args.unshift("--headless=new");
    if (options.debugPort !== undefined) args.unshift(`--remote-debugging-port=${options.debugPort}`);
    // Chromium refuses to start as root with its sandbox, and warns in the window without this pair.
    if (process.getuid?.() === 0) args.unshift("--no-sandbox", "--test-type");
    const child = spawn(options.program, args, {
      stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
      // A signal to our process group must reach us alone: we close the browser after the page has saved.
      detached: process.platform !== "win32",
    });
    return new BrowserProcess(child);
  }

  /** Ends the browser in an orderly way, so that what pages stored is on disk. */
  async close(): Promise<void> {
    this.connection.send("Browser.close").catch(() => {});
    await Promise.race([this.exited, delay(CLOSE_LIMIT_MS, undefined, { ref: false })]);
    if (this.#process.exitCode === null && this.#process.signalCode === null) this.#process.kill("SIGKILL");
    await this.exited;
  }
}

function isOwned(profile: string): boolean {
  const owner = profileOwner(profile);
  if (owner === undefined) return false;
  try {
    return process.kill(owner, 0);
  } catch {
    return false;
  }
}

function profileOwner(profile: string): number | undefined {
  try {
    // A link whose target is "HOST-PID".
    const pid = Number(readlinkSync(join(profile, "SingletonLock")).split("-").at(-1));
    return Number.isInteger(pid) && pid > 0 ? pid : undefined;
  } catch {
    return undefined;
  }
}
