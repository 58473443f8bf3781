import { chmodSync, existsSync, globSync } from "node:fs";
import { mkdir, mkdtemp, rm } from "node:fs/promises";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import { type Environment, runProcess } from "../../../../desktop/system/runProcess.ts";
import type { Build } from "../../../build.ts";
import { log } from "../../../log.ts";
import { replaceIfChanged } from "../../../storage/replaceIfChanged.ts";

const SESSION = "tavo-primary";
const CLOSE_LIMIT_MS = 10_000;

/** How the program `agent-browser` is started for one run. */
export interface BrowserMcpLaunchConfig {
  name: string;
  command: string;
  args: string[];
  env: Record<string, string>;
}

/** `agent-browser` attaches to the browser at the address `cdp`, or opens a window of its own. */
export interface AgentBrowserConfig {
  cdp?: string;
  ownWindow?: boolean;
}

/** The outside program `agent-browser`, which automates a browser. Its background process outlives the agent's runs. */
export class AgentBrowserProgram {
  /** Undefined where this build has no such program for the computer. */
  readonly executable: string | undefined;
  readonly #dataDirectory: string;
  readonly #configFile: string;
  #folders: Promise<unknown> | undefined;
  /**
   * A temporary folder for the background process's socket. A socket's path may have 103 bytes at most, and some data
   * folders are longer.
   */
  #socketFolder: Promise<string> | undefined;

  constructor(build: Build, dataDirectory: string) {
    this.executable = resolveAgentBrowserBinary(build);
    this.#dataDirectory = dataDirectory;
    this.#configFile = join(dataDirectory, "browser", "agent-browser.json");
  }

  async configure({ cdp, ownWindow }: AgentBrowserConfig): Promise<BrowserMcpLaunchConfig> {
    const profile = join(this.#dataDirectory, "browser", "tavo-profile");
    this.#folders ??= Promise.all(
      [profile, join(this.#dataDirectory, ".agent-browser")].map((path) => mkdir(path, { recursive: true })),
    );
    await this.#folders;
    const config = {
      $schema: "https://agent-browser.dev/schema.json",
      session: SESSION,
      cdp,
      ...(ownWindow && {
        headed: true,
        profile,
        restore: SESSION,
        executablePath: resolveSystemChromeExecutable(),
      }),
    };
    await replaceIfChanged(this.#configFile, `${JSON.stringify(config, null, 2)}\n`);
    return {
      name: "tavo-browser",
      command: this.executable ?? "",
      args: ["--config", this.#configFile, "mcp", "--tools", "all"],
      env: await this.#environment(),
    };
  }

  /** Ends the background process, and with it the browser window that it may have opened. */
  async close(): Promise<void> {
    const folder = await this.#socketFolder;
    if (!folder || !this.executable) return;
    const isRunning = globSync("**/*.pid", { cwd: folder }).length > 0;
    if (isRunning) {
      const env: Environment = { ...process.env, ...(await this.#environment()) };
      const args = ["--config", this.#configFile, "close", "--all"];
      await runProcess(this.executable, args, { env, timeoutMs: CLOSE_LIMIT_MS }).catch((error) =>
        log("Tavo Browser", "The automation program was not closed:", error),
      );
    }
    await rm(folder, { recursive: true, force: true, maxRetries: 5 }).catch(() => {});
  }

  async #environment(): Promise<Record<string, string>> {
    this.#socketFolder ??= mkdtemp(join(process.platform === "win32" ? tmpdir() : "/tmp", "tavo-"));
    return {
      // `agent-browser` writes into the user's home folder. With this it writes into our data folder instead.
      HOME: this.#dataDirectory,
      USERPROFILE: this.#dataDirectory,
      AGENT_BROWSER_NAMESPACE: `tavoagent-${process.pid}`,
      AGENT_BROWSER_SOCKET_DIR: await this.#socketFolder,
      // Several conversations share one browser: each session has to stay in its own tab.
      AGENT_BROWSER_PIN_TAB: "1",
      AGENT_BROWSER_NO_VERSION_CHECK: "1",
      // Keeps web pages from offering tools of their own to the agent.
      AGENT_BROWSER_NO_WEBMCP: "1",
    };
  }
}

/**
 * Finds the program `agent-browser`, with which the agent uses web pages. Tests hide it by a variable: otherwise each
 * run of the agent would start it, and a browser as well.
 */
export function resolveAgentBrowserBinary({
  installed,
  forTests,
  resources,
  program,
}: Build): string | undefined {
  const obeysSwitches = !installed || forTests;
  if (obeysSwitches && process.env.TAVOAGENT_AGENT_BROWSER === "none") return undefined;
  const { platform, arch } = process;
  const system = platform === "win32" || platform === "darwin" ? platform : "linux";
  const processor = system !== "win32" && arch === "arm64" ? "arm64" : "x64";
  const fileName = `agent-browser-${system}-${processor}${system === "win32" ? ".exe" : ""}`;
  const executable = [
    join(resources, "agent-browser", fileName),
    join(program, "node_modules", "agent-browser", "bin", fileName),
  ].find((path) => existsSync(path));
  // The npm package makes its file executable in an install script, which our installation does not run.
  if (executable && platform !== "win32") makeExecutable(executable);
  return executable;
}

function makeExecutable(path: string): void {
  try {
    chmodSync(path, 0o755);
  } catch {
    // Only the file's owner may change its permissions. If another user has installed the program, the file is
    // executable already.
  }
}

function resolveSystemChromeExecutable(): string | undefined {
  if (process.platform !== "win32") return undefined;
  const { env } = process;
  const folders = [
    env.LOCALAPPDATA ?? join(homedir(), "AppData", "Local"),
    env.ProgramFiles ?? "C:\\Program Files",
    env["ProgramFiles(x86)"] ?? "C:\\Program Files (x86)",
  ];
  return folders
    .map((folder) => join(folder, "Google", "Chrome", "Application", "chrome.exe"))
    .find((path) => existsSync(path));
}
