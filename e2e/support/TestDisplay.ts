/*
 * Starts Xvfb and then openbox as child processes, and sends input to their screen through
 * xdotool. The display name ties them together: openbox and each xdotool run get it as DISPLAY.
 * `start` settles only after both programs have reported on their pipes, so an instance has its
 * window manager from the beginning.
 */
import { type ChildProcess, execFile, spawn } from "node:child_process";
import { once } from "node:events";
import type { Readable } from "node:stream";
import { promisify } from "node:util";

/** A screen with a window manager, a real mouse and a real keyboard. Needs xvfb, openbox and xdotool. */
export class TestDisplay {
  /** The value of DISPLAY. */
  readonly name: string;
  readonly #processes: ChildProcess[];

  private constructor(name: string, processes: ChildProcess[]) {
    this.name = name;
    this.#processes = processes;
  }

  static async start(size = "1400x1000"): Promise<TestDisplay> {
    const server = spawn(
      "Xvfb",
      ["-displayfd", "3", "-screen", "0", `${size}x24`, "-nolisten", "tcp", "-noreset"],
      {
        stdio: ["ignore", "ignore", "ignore", "pipe"],
      },
    );
    // Xvfb picks a free number itself and writes it to descriptor 3: "99" and a line break become
    // ":99".
    const name = `:${String(await once(server.stdio[3] as Readable, "data")).trim()}`;
    const manager = spawn("openbox", ["--sm-disable", "--startup", "echo started"], {
      stdio: ["ignore", "pipe", "ignore"],
      env: { ...process.env, DISPLAY: name },
    });
    // The word comes from openbox's own startup command, so it tells that openbox is running.
    await new Promise((resolve) =>
      manager.stdout.on("data", (text) => String(text).includes("started") && resolve(0)),
    );
    return new TestDisplay(name, [manager, server]);
  }

  /** Runs xdotool. */
  async act(...args: (string | number)[]): Promise<string> {
    const env = { ...process.env, DISPLAY: this.name };
    return (await promisify(execFile)("xdotool", args.map(String), { env })).stdout.trim();
  }

  stop(): void {
    for (const process of this.#processes) process.kill();
  }
}
