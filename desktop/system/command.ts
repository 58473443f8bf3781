import { type ChildProcess, spawn } from "node:child_process";
import { windowsProgram } from "../../shared/windowsProgram.ts";

/** A program of the system. What comes from outside is an argument of its own or a variable, never script text. */
export interface Command {
  program: string;
  args: string[];
  env?: Record<string, string>;
}

interface CommandResult {
  /** Null when the program was stopped. */
  code: number | null;
  output: string;
}

/** Nothing when the program is not installed. `limitMs` stops one that takes longer. */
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

/** The result of the first program that is installed. */
export async function runFirst(commands: Command[], limitMs?: number): Promise<CommandResult | undefined> {
  for (const command of commands) {
    const result = await runCommand(command, limitMs);
    if (result) return result;
  }
  return undefined;
}

/**
 * Hands a text to a program that may leave a helper behind, which is why nobody listens to its output. Answers the
 * exit code, or nothing when the program is not installed.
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

/** A program that opens a file may run for as long as the file is open. If it fails, it does so within this time. */
const FAILURE_LIMIT_MS = 1500;

/** Starts a program that may outlive us. False when it is not installed; fails when it soon gives up. */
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
 * Starts a program that works for as long as we live: it has to end when its standard input does, so it
 * never outlives us. `onLine` gets each line that it writes.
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
  // Its end is known from "exit" and "error"; a pipe that breaks with it is no news.
  child.stdin.on("error", () => {});
  return child;
}

/** A PowerShell script that reads its values from the environment and answers in UTF-8. */
export function powerShell(script: string, env: Record<string, string> = {}): Command {
  const utf8 = "[Console]::OutputEncoding = New-Object Text.UTF8Encoding $false";
  const args = ["-NoProfile", "-NonInteractive", "-Command", `${utf8}\n${script}`];
  return { program: windowsProgram(process.env, "WindowsPowerShell", "v1.0", "powershell.exe"), args, env };
}

/** The same for a script that shows something: without the call Windows enlarges its picture on a sharp screen. */
export function powerShellWindow(script: string, env?: Record<string, string>): Command {
  const call = '[DllImport("user32.dll")] public static extern bool SetProcessDPIAware();';
  const sharp = `$screen = Add-Type -Name Screen -Namespace Own -PassThru -MemberDefinition '${call}'`;
  return powerShell(`${sharp}\n[void]$screen::SetProcessDPIAware()\n${script}`, env);
}
