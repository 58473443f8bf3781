import type { ChildProcess } from "node:child_process";
import { setTimeout as delay } from "node:timers/promises";
import { type Command, powerShell, startHelper } from "./command.ts";

const HELD = "held";
const STOP_LIMIT_MS = 10_000;

/** The command that keeps the computer awake. It writes "held" once it does, and stops when its standard input ends. */
export function sleepBlockCommand(platform: NodeJS.Platform, application: string): Command {
  if (platform === "win32") {
    return powerShell(`
$power = Add-Type -Name Power -Namespace Held -PassThru -MemberDefinition '[DllImport("kernel32.dll")] public static extern uint SetThreadExecutionState(uint flags);'
if ($power::SetThreadExecutionState([uint32]'0x80000001') -eq 0) { exit 1 }
[Console]::Out.WriteLine('${HELD}')
[void][Console]::In.ReadLine()`);
  }
  const wait = ["sh", "-c", `echo ${HELD}; exec cat`];
  if (platform === "darwin") return { program: "caffeinate", args: ["-i", ...wait] };
  const reason = ["--what=sleep", `--who=${application}`, "--why=Tasks are running", "--mode=block"];
  return { program: "systemd-inhibit", args: [...reason, ...wait] };
}

export type SleepBlockResult = "active" | "failed" | "missing";

/** Prevents the computer from going to sleep. The display may still switch off. */
export class SleepBlocker {
  readonly #command: Command;
  #helper: ChildProcess | undefined;
  #started: Promise<SleepBlockResult> | undefined;

  constructor(application: string) {
    this.#command = sleepBlockCommand(process.platform, application);
  }

  get active(): boolean {
    return this.#helper !== undefined;
  }

  /** Resolves with "missing" if the system has no program that can keep it awake. */
  start(): Promise<SleepBlockResult> {
    this.#started ??= new Promise((resolve) => {
      const helper = startHelper(this.#command, () => {
        this.#helper = helper;
        resolve("active");
      });
      const end = (result: SleepBlockResult) => {
        this.#helper = undefined;
        this.#started = undefined;
        resolve(result);
      };
      helper.once("error", () => end("missing"));
      helper.once("exit", () => end("failed"));
    });
    return this.#started;
  }

  /** Lets the computer sleep again. If the helper process doesn't end, `active` stays true. */
  async stop(): Promise<void> {
    await this.#started;
    const helper = this.#helper;
    if (!helper) return;
    const ended = new Promise((resolve) => helper.once("exit", resolve));
    helper.stdin?.end();
    await Promise.race([ended, delay(STOP_LIMIT_MS, undefined, { ref: false })]);
  }
}
