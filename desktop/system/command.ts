import { type ChildProcess, spawn } from "node:child_process";
import { windowsProgram } from "../../shared/windowsProgram.ts";

/**
 * A system program to run. Foreign text is passed as an argument or an environment variable, never inside a script,
 * where it could be executed.
 */
export interface Command {
  program: string;
  args: string[];
  env?: Record<string, string>;
}

interface CommandResult {
  /** Null if the program was killed. */
  code: number | null;
  output: string;
}

/**
 * Runs a program and collects its output. Resolves with undefined if it isn't installed. A program that takes longer
 * than `limitMs` is killed.
 */
export function runCommand(command: Command, limitMs?: number): Promise<CommandResult | undefined> {
  return new Promise((resolve) => {
    const child = spawn(command.program, command.args, {
      stdio: ["ignore", "pipe", "ignore"],
      env: { ...process.env, ...command.env },
      windowsHide: true,
      timeout: limitMs,
    });
    const output: Buffer[] = [];
    child.stdout.on("data", (bytes) => output.push(bytes));
    child.once("error", () => resolve(undefined));
    child.once("close", (code) => resolve({ code, output: Buffer.concat(output).toString("utf8") }));
  });
}

/** Runs the first of these programs that is installed and returns its result. */
export async function runFirst(commands: Command[], limitMs?: number): Promise<CommandResult | undefined> {
  for (const command of commands) {
    const result = await runCommand(command, limitMs);
    if (result) return result;
  }
  return undefined;
}

/**
 * Passes a text to a program as standard input. Resolves with the exit code, or with undefined if the program isn't
 * installed. The output is ignored: clipboard programs leave a process behind that would keep the pipe open.
 */
export function feedCommand(
  command: Command,
  input: string,
  limitMs: number,
): Promise<number | null | undefined> {
  return new Promise((resolve) => {
    const child = spawn(command.program, command.args, {
      stdio: ["pipe", "ignore", "ignore"],
      env: { ...process.env, ...command.env },
      windowsHide: true,
      timeout: limitMs,
    });
    child.once("error", () => resolve(undefined));
    child.once("exit", resolve);
    child.stdin.on("error", () => {}).end(input);
  });
}

/**
 * How long to wait for a failure. A program that opens a file may run as long as the file is open, but if it fails, it
 * does so early.
 */
const FAILURE_LIMIT_MS = 1500;

/**
 * Starts a program that may keep running after the host has ended. Resolves with false if it isn't installed; fails if
 * it soon ends with an error.
 */
export function launchCommand(command: Command): Promise<boolean> {
  return new Promise((resolve, reject) => {
    const child = spawn(command.program, command.args, {
      stdio: "ignore",
      env: { ...process.env, ...command.env },
      windowsHide: true,
      detached: process.platform !== "win32",
    });
    child.unref();
    const timer = setTimeout(() => resolve(true), FAILURE_LIMIT_MS);
    child.once("error", () => {
      clearTimeout(timer);
      resolve(false);
    });
    child.once("exit", (code) => {
      clearTimeout(timer);
      if (code === 0) resolve(true);
      else reject(new Error(`${command.program} ended with code ${code}`));
    });
  });
}

/**
 * Starts a program that runs as long as the host. It must end when its standard input does, so that it never outlives
 * the host. `onLine` is called with each line that it writes.
 */
export function startHelper(command: Command, onLine: (line: string) => void): ChildProcess {
  const child = spawn(command.program, command.args, {
    stdio: ["pipe", "pipe", "ignore"],
    env: { ...process.env, ...command.env },
    windowsHide: true,
  });
  let rest = "";
  child.stdout.setEncoding("utf8").on("data", (text: string) => {
    const lines = (rest + text).split(/\r?\n/);
    rest = lines.pop() ?? "";
    for (const line of lines) onLine(line);
  });
  // When the program ends, its pipe breaks. Callers learn of the end from "exit" and "error", so this error is ignored.
  child.stdin.on("error", () => {});
  return child;
}

/** A command that runs a PowerShell script. The script gets its values as environment variables and writes UTF-8. */
export function powerShell(script: string, env: Record<string, string> = {}): Command {
  const utf8 = "[Console]::OutputEncoding = New-Object Text.UTF8Encoding $false";
  const args = ["-NoProfile", "-NonInteractive", "-Command", `${utf8}\n${script}`];
  return { program: windowsProgram(process.env, "WindowsPowerShell", "v1.0", "powershell.exe"), args, env };
}

/**
 * Like `powerShell`, for scripts that open a window. Unless the process declares itself DPI-aware, Windows draws the
 * window small and enlarges it, which looks blurred on a high-resolution screen.
 */
export function powerShellWindow(script: string, env?: Record<string, string>): Command {
  const call = '[DllImport("user32.dll")] public static extern bool SetProcessDPIAware();';
  const sharp = `$screen = Add-Type -Name Screen -Namespace Own -PassThru -MemberDefinition '${call}'`;
  return powerShell(`${sharp}\n[void]$screen::SetProcessDPIAware()\n${script}`, env);
}
