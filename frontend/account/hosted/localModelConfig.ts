/*
 * Reads a configuration of the hosted models from a `model.txt` on disk. The folders are tried in
 * turn, and the first file that `normalizeEnterpriseConfig` accepts ends the search. A missing,
 * unreadable or incomplete file leaves only a line in the log.
 */
import type { EnterpriseModelConfig } from "../../settings/providers/hostedService.ts";
import { exists, readTextFile } from "../../shell/desktopBridge/fileSystem.ts";
import { appDataDir, appDir } from "../../shell/desktopBridge/paths.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { contentLines } from "../contentLines.ts";
import { normalizeEnterpriseConfig } from "./enterpriseConfig.ts";

const log = createLogger("LocalModelConfig");

/**
 * In order of precedence. The folders are functions, so that a failing lookup happens inside the
 * `try` and costs only its own location.
 */
const locations = [
  { label: "appDataDir", folder: appDataDir },
  { label: "appDir/data", folder: async () => `${await appDir()}/data` },
];

/** The configuration that a dealer has installed with the program: the first valid `model.txt`. Never fails. */
export async function getLocalModelConfig(): Promise<EnterpriseModelConfig | undefined> {
  for (const { label, folder } of locations) {
    try {
      const config = await readConfig(label, `${await folder()}/model.txt`);
      if (config) return config;
    } catch (error) {
      // Only the error's name is logged: a parser's message quotes the file, which holds the key.
      log.warn(`${label}: model.txt is unreadable`, error instanceof Error ? error.name : typeof error);
    }
  }
  return undefined;
}

async function readConfig(label: string, path: string): Promise<EnterpriseModelConfig | undefined> {
  if (!(await exists(path))) {
    log.debug(`${label}: there is no ${path}`);
    return undefined;
  }
  // A file without any content is read as `{}` and so reported as incomplete, where an empty text
  // would make the parser throw.
  const config = normalizeEnterpriseConfig(
    JSON.parse(contentLines(await readTextFile(path)).join("\n") || "{}"),
  );
  if (!config) log.warn(`${label}: ${path} is incomplete`);
  else
    log.info(
      `${label}: ${path}: ${config.ModelServiceName}, ${config.Models.length} models at ${config.Domain}`,
    );
  return config;
}
