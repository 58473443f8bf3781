import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";

/** Stands in for the file dialog and the default browser of a Linux desktop. */
export class SystemPrograms {
  readonly folder = mkdtempSync(join(tmpdir(), "tavo-programs-"));
  /** For the host's start. */
  readonly env = { PATH: this.folder + delimiter + process.env.PATH };

  constructor() {
    const scripts = {
      zenity: 'cat "$0.answer"; echo "$*" >> "$0.calls"',
      "xdg-open": 'echo "$*" >> "$0.calls"',
    };
    for (const [name, script] of Object.entries(scripts)) {
      writeFileSync(join(this.folder, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
    }
    this.choose(undefined);
  }

  /** What the user picks from now on; without a path he cancels. */
  choose(path: string | undefined): void {
    writeFileSync(join(this.folder, "zenity.answer"), path ? `${path}\n` : "");
  }

  /** The arguments of each call. The shell makes the file a moment before it writes the first. */
  calls(program: "zenity" | "xdg-open"): string[] {
    const file = join(this.folder, `${program}.calls`);
    const lines = existsSync(file) ? readFileSync(file, "utf8").split("\n") : [];
    return lines.slice(0, -1);
  }

  remove(): void {
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 5 });
  }
}
