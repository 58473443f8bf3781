import { type ChildProcess, execFileSync, spawn } from "node:child_process";
import { accessSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

/** A file system whose server takes every call and answers none, over what the folder holds. */
const MOUNT = `
  exec 3<>/dev/fuse
  mount -i -t fuse -o fd=3,rootmode=40000,user_id=0,group_id=0 silent "$0" && echo mounted && exec sleep infinity`;

/** A folder that can fall silent, as a network drive does that has gone, and come back with its files. */
export class NetworkDrive {
  readonly folder = mkdtempSync(join(tmpdir(), "tavo-drive-"));
  #server: ChildProcess | undefined;

  /** Only an administrator may. */
  static canMount(): boolean {
    try {
      accessSync("/dev/fuse");
      return process.getuid?.() === 0;
    } catch {
      return false;
    }
  }

  async fallSilent(): Promise<void> {
    const server = spawn("sh", ["-c", MOUNT, this.folder], { stdio: ["ignore", "pipe", "inherit"] });
    await new Promise((resolve) => server.stdout.once("data", resolve));
    this.#server = server;
  }

  /** Whoever still waits for an answer gets a failure. */
  comeBack(): void {
    if (!this.#server) return;
    this.#server.kill("SIGKILL");
    this.#server = undefined;
    execFileSync("sh", ["-c", `umount --lazy "$0"`, this.folder]);
  }

  remove(): void {
    this.comeBack();
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 5 });
  }
}
