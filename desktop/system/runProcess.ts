import { spawn } from "node:child_process";
import { basename } from "node:path";
import { windowsProgram } from "../../shared/windowsProgram.ts";

export type Environment = Record<string, string | undefined>;

/** A process has ended with an error or was stopped because it took too long. */
export class ProcessFailure extends Error {
  override readonly name = "ProcessFailure";
  /** The exit code, the name of the signal that killed the process, or "timeout". */
  readonly outcome: number | string;

  constructor(message: string, outcome: number | string) {
    super(message);
    this.outcome = outcome;
  }
}

/** Runs a process to its end and returns its trimmed output. */
export function runProcess(
  executable: string,
  args: string[],
  { env, timeoutMs = 120_000 }: { env?: Environment; timeoutMs?: number } = {},
): Promise<{ stdout: string; stderr: string }> {
  return new Promise((resolve, reject) => {
    const name = basename(executable);
    const child = spawn(executable, args, { env, stdio: ["ignore", "pipe", "pipe"], windowsHide: true });
    const output = { stdout: "", stderr: "" };
    for (const pipe of ["stdout", "stderr"] as const) {
      child[pipe].setEncoding("utf8").on("data", (text: string) => {
        output[pipe] += text;
      });
    }
    const timer = setTimeout(() => {
      child.kill("SIGKILL");
      // The process may have started another one, which would keep the pipes open after it was killed.
      child.stdout.destroy();
      child.stderr.destroy();
      reject(new ProcessFailure(`Process timed out: ${[name, ...args.slice(0, 3)].join(" ")}`, "timeout"));
    }, timeoutMs);
    child.once("error", (error) => {
      clearTimeout(timer);
      reject(error);
    });
    child.once("close", (code, signal) => {
      clearTimeout(timer);
      const [stdout, stderr] = [output.stdout.trim(), output.stderr.trim()];
      const outcome = code ?? String(signal);
      if (code === 0) resolve({ stdout, stderr });
      else reject(new ProcessFailure(stderr || stdout || `${name} exited with code ${outcome}`, outcome));
    });
  });
}

/** The path of the system's `tar`, which unpacks several times faster than any npm package. */
export function systemTar(): string {
  return process.platform === "win32" ? windowsProgram(process.env, "tar.exe") : "/usr/bin/tar";
}
