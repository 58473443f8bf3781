import { existsSync } from "node:fs";
import { rename } from "node:fs/promises";
import { join, resolve } from "node:path";
import {
  DEFAULT_MEMORY_FOLDER,
  DEFAULT_SETTINGS_FILE,
  readSettingsFile,
} from "../../../runtime/extensions/memory/settings.ts";
import { log } from "../../log.ts";
import { keepDamagedFile } from "../../storage/jsonFiles.ts";
import { AtomicJsonFileWriter } from "../../storage/jsonFileWriters.ts";
import { SerialQueue } from "../../storage/SerialQueue.ts";
import type { LegacyMemoryUpgradeService } from "./LegacyMemoryUpgradeService.ts";

const MEMORY_ENGINE_CONFIG_FILENAME = "memory-engine.json";
const MEMORY_ENGINE_DIR_NAME = ".memory-engine";
const PROJECTS_MEMORY_DIR_NAME = "project-memory";

export function memoryConfigurationPath(agentDirectory: string): string {
  return join(agentDirectory, MEMORY_ENGINE_CONFIG_FILENAME);
}

/**
 * The settings of the memory extension that the program determines. All others, such as its limits, are left to the
 * user.
 */
export function memoryEngineConfiguration(agentDirectory: string) {
  return {
    memoryMode: "legacy-inject",
    memoryPolicyStyle: "full",
    memoryDir: resolve(agentDirectory, MEMORY_ENGINE_DIR_NAME),
    projectsMemoryDir: PROJECTS_MEMORY_DIR_NAME,
    reviewEnabled: true,
    reviewTransport: "direct",
    nudgeInterval: 8,
    reviewRecentMessages: 24,
    nudgeToolCalls: 15,
    correctionDetection: true,
    flushOnCompact: true,
    // A session ends after every turn of the chat, and each end would cost a review by the model.
    flushOnShutdown: false,
    autoConsolidate: true,
    memoryOverflowStrategy: "auto-consolidate",
    standingInstructionsEnabled: true,
    failureInjectionEnabled: true,
    sessionSearch: { variant: "legacy" },
  };
}

/** Prepares the agent directory for the memory extension before every run. */
export class LightweightMemoryRuntimeConfiguration {
  readonly #agentDirectory: string;
  readonly #legacy: LegacyMemoryUpgradeService;
  readonly #queue = new SerialQueue();

  constructor(agentDirectory: string, legacy: LegacyMemoryUpgradeService) {
    this.#agentDirectory = agentDirectory;
    this.#legacy = legacy;
  }

  prepare(): Promise<void> {
    return this.#queue.run(async () => {
      await this.#rebrandLegacyStorage();
      const path = memoryConfigurationPath(this.#agentDirectory);
      const old = readSettingsFile(path);
      const configuration = { ...old, ...memoryEngineConfiguration(this.#agentDirectory) };
      if (JSON.stringify(configuration) !== JSON.stringify(old)) {
        // If the settings file can't be read, the user may have mistyped something in it. A copy is kept, because it
        // contains all his settings.
        if (Object.keys(old).length === 0 && existsSync(path)) await keepDamagedFile(path);
        await new AtomicJsonFileWriter(path).write(configuration);
      }
      await this.#legacy.upgrade();
    });
  }

  /**
   * Renames the settings file and the data folder from the extension's default names to the names that the program
   * uses, unless those exist already.
   */
  async #rebrandLegacyStorage(): Promise<void> {
    const moves = [
      ["config", DEFAULT_SETTINGS_FILE, MEMORY_ENGINE_CONFIG_FILENAME],
      ["data directory", DEFAULT_MEMORY_FOLDER, MEMORY_ENGINE_DIR_NAME],
    ] as const;
    for (const [what, oldName, name] of moves) {
      const [from, to] = [join(this.#agentDirectory, oldName), join(this.#agentDirectory, name)];
      if (!existsSync(from) || existsSync(to)) continue;
      await rename(from, to).catch((error) => log("Memory", `legacy ${what} rename failed:`, error));
    }
  }
}
