import { spawn } from "node:child_process";

/** A program of the system. What comes from outside is an argument of its own or a variable, never script text. */
export interface Command {
  program: string;
  args: string[];
  env?: Record<string, string>;
}

export interface CommandResult {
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

/** A PowerShell script that reads its values from the environment and answers in UTF-8. */
export function powerShell(script: string, env: Record<string, string> = {}): Command {
  const utf8 = "[Console]::OutputEncoding = New-Object Text.UTF8Encoding $false";
  const args = ["-NoProfile", "-NonInteractive", "-Command", `${utf8}\n${script}`];
  return { program: "powershell.exe", args, env };
}
