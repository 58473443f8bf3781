import { chmodSync, mkdirSync } from "node:fs";
import { homedir } from "node:os";
import { join, resolve } from "node:path";

/** Name of the data folder: the same on every platform and for every build, whatever its display name. */
export const CANONICAL_APP_DATA_NAME = "TavoAgent";

type Environment = Record<string, string | undefined>;

/** Decides where the program keeps what belongs to one user. */
export class UserDataPathPolicy {
  readonly #env: Environment;
  readonly #home: () => string;
  readonly #platform: NodeJS.Platform;

  constructor(
    env: Environment = process.env,
    home: () => string = homedir,
    platform: NodeJS.Platform = process.platform,
  ) {
    this.#env = env;
    this.#home = home;
    this.#platform = platform;
  }

  /** The folder that `TAVOAGENT_DATA_DIR` names, if it names one. */
  explicitDirectory(): string | undefined {
    const value = this.#env.TAVOAGENT_DATA_DIR?.trim();
    return value ? resolve(value) : undefined;
  }

  /** The user-data directory, the same in window mode and in headless mode. */
  resolve(): string {
    return this.explicitDirectory() ?? resolve(this.#applicationData(), CANONICAL_APP_DATA_NAME);
  }

  /** The folder for what does not move with the user-data directory: projects, skills, workspaces. */
  homeStateDirectory(): string {
    return join(this.#home(), ".tavo");
  }

  /**
   * Creates the data folder and `~/.tavo`, and closes them to other accounts of the computer, even if an earlier
   * version has left them open.
   */
  makeFolders(): void {
    for (const folder of [this.resolve(), this.homeStateDirectory()]) {
      try {
        mkdirSync(folder, { recursive: true });
        chmodSync(folder, 0o700);
      } catch {
        // If the folder can't be created or protected, the first write to it will say what is wrong.
      }
    }
  }

  projectRegistryPath(): string {
    return join(this.homeStateDirectory(), "projects.json");
  }

  #applicationData(): string {
    const home = this.#home();
    if (this.#platform === "win32") return this.#env.APPDATA || join(home, "AppData", "Roaming");
    if (this.#platform === "darwin") return join(home, "Library", "Application Support");
    return this.#env.XDG_CONFIG_HOME || join(home, ".config");
  }
}
