import { spawn } from "node:child_process";
import { basename } from "node:path";
import { windowsProgram } from "../../shared/windowsProgram.ts";

export type Environment = Record<string, string | undefined>;

/** A process that started, and did not end with code 0 in time. */
export class ProcessFailure extends Error {
  override readonly name = "ProcessFailure";
  /** The exit code, the signal that ended it, or "timeout". */
  readonly outcome: number | string;

  constructor(message: string, outcome: number | string) {
    super(message);
    this.outcome = outcome;
  }
}

/** Runs a short process to its end and gives what it wrote, trimmed. */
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
      // A process of its own may hold the pipes for as long as it likes.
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

/** The system's own, which unpacks several times as fast as any package. */
export function systemTar(): string {
  return process.platform === "win32" ? windowsProgram(process.env, "tar.exe") : "/usr/bin/tar";
}
