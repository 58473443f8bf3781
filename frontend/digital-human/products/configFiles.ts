import { isRecord } from "../../../shared/isRecord.ts";
import { joinPath } from "../../../shared/skills/skillFolders.ts";
import { exists, readTextFile, writeTextFile } from "../../shell/desktopBridge/fileSystem.ts";
import { appDataDir, appDir } from "../../shell/desktopBridge/paths.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import type { DigitalHumanConfig, DigitalHumanProduct } from "./DigitalHumanProduct.ts";

const log = createLogger("DH Config");

/** From before each product had a file of its own. */
const OLD_FILE = "marlun.txt";

/** What a file may also write without quotes. */
const TEXTS = ["shareCode", "displayInstanceId", "wakeWord"] as const;

type ConfiguredProduct = Pick<DigitalHumanProduct, "localConfigFile" | "defaultConfig">;

/** The user's own file, else the one that was shipped with the program; the two are never mixed. */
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

/** The old single configuration, if there is one that names a figure. */
export async function getLocalMarlunConfig(): Promise<Partial<DigitalHumanConfig> | undefined> {
  const file =
    (await readConfigFile(await appDataDir(), OLD_FILE)) ??
    (await readConfigFile(await appDir(), "data", OLD_FILE));
  return file?.shareCode?.trim() || file?.displayInstanceId?.trim() ? file : undefined;
}

export function isConfigured({ shareCode, displayInstanceId }: Partial<DigitalHumanConfig>): boolean {
  return Boolean(shareCode?.trim() && displayInstanceId?.trim());
}

/** One JSON object, between lines of comment; nothing when there is no such file or it holds none. */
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
    // What a parser says can quote the file, and with it the share code.
    log.warn(`${path} could not be read: ${error instanceof SyntaxError ? "it is no JSON" : error}`);
  }
  return undefined;
}
