import { isRecord } from "../../../shared/isRecord.ts";
import { joinPath } from "../../../shared/skills/skillFolders.ts";
import { exists, readTextFile, writeTextFile } from "../../shell/desktopBridge/fileSystem.ts";
import { appDataDir, appDir } from "../../shell/desktopBridge/paths.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import type { DigitalHumanConfig, DigitalHumanProduct } from "./DigitalHumanProduct.ts";

const log = createLogger("DH Config");

/** The configuration file from the time before each product had its own. */
const OLD_FILE = "marlun.txt";

/** Fields that must become texts, because a file may have them as numbers without quotes. */
const TEXTS = ["shareCode", "displayInstanceId", "wakeWord"] as const;

type ConfiguredProduct = Pick<DigitalHumanProduct, "localConfigFile" | "defaultConfig">;

/** Reads the user's own file or, if there is none, the one shipped with the program. The two are never mixed. */
export async function loadProductConfig({
  localConfigFile,
  defaultConfig,
}: ConfiguredProduct): Promise<DigitalHumanConfig> {
  const file =
    (await readConfigFile(await appDataDir(), localConfigFile)) ??
    (await readConfigFile(await appDir(), localConfigFile));
  return { ...defaultConfig, ...file };
}

export async function saveProductConfig(
  { localConfigFile }: ConfiguredProduct,
  config: DigitalHumanConfig,
): Promise<void> {
  await writeTextFile(joinPath(await appDataDir(), localConfigFile), JSON.stringify(config, null, 2));
  log.info(`Saved ${localConfigFile}`);
}

/** The configuration from before each product had its own file. Undefined if there is none, or it names no avatar. */
export async function getLocalMarlunConfig(): Promise<Partial<DigitalHumanConfig> | undefined> {
  const file =
    (await readConfigFile(await appDataDir(), OLD_FILE)) ??
    (await readConfigFile(await appDir(), "data", OLD_FILE));
  return file?.shareCode?.trim() || file?.displayInstanceId?.trim() ? file : undefined;
}

export function isConfigured({ shareCode, displayInstanceId }: Partial<DigitalHumanConfig>): boolean {
  return Boolean(shareCode?.trim() && displayInstanceId?.trim());
}

/**
 * Reads the JSON object of a configuration file, in which lines with "#" are comments. Undefined if the file does not
 * exist or has no such object.
 */
async function readConfigFile(...segments: string[]): Promise<Partial<DigitalHumanConfig> | undefined> {
  const path = joinPath(...segments);
  try {
    if (!(await exists(path))) return undefined;
    const lines = (await readTextFile(path)).split("\n").map((line) => line.trim());
    const content = lines.filter((line) => line && !line.startsWith("#")).join("\n");
    if (!content) {
      log.warn(`${path} is empty`);
      return undefined;
    }
    const config: unknown = JSON.parse(content);
    if (isRecord(config)) {
      const texts = TEXTS.filter((key) => key in config).map((key) => [key, String(config[key] ?? "")]);
      return { ...config, ...Object.fromEntries(texts) };
    }
    log.warn(`${path} holds no object`);
  } catch (error) {
    // The message of a `SyntaxError` can quote the file, and the secret share code must not get into the log.
    log.warn(`${path} could not be read: ${error instanceof SyntaxError ? "it is no JSON" : error}`);
  }
  return undefined;
}
