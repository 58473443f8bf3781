import { isRecord } from "../../../shared/isRecord.ts";
import { recordOf } from "../../../shared/looseValues.ts";
import { once } from "../../../shared/once.ts";
import { readDir, readTextFile } from "../../shell/desktopBridge/fileSystem.ts";
import { homeDir } from "../../shell/desktopBridge/paths.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { fetchManifestToken, GenericPluginAdapter } from "./GenericPluginAdapter.ts";
import type { IMPluginConfig, IMPluginManifest } from "./IMPluginManifest.ts";
import { parseManifestInbound } from "./parseManifestInbound.ts";
import { type IMPluginRegistration, registerIMPlugin } from "./pluginRegistry.ts";

const log = createLogger("PluginLoader");

const YEAR_MS = 365 * 24 * 60 * 60_000;

export interface LoadedPlugin {
  manifest: IMPluginManifest;
  config: IMPluginConfig;
}

/**
 * Registers the platforms of the plugins in `~/.tavo/im-plugins`, which has a folder for each. Never fails: a broken
 * plugin is logged and skipped.
 */
export const loadIMPlugins = once(async (): Promise<LoadedPlugin[]> => {
  const entries = await homeDir()
    .then((home) => readDir(`${home}/.tavo/im-plugins`))
    .catch(() => []);
  const plugins = new Map<string, LoadedPlugin>();
  for (const { name, path, isDirectory } of entries) {
    if (!isDirectory) continue;
    try {
      const plugin = await loadSinglePlugin(path);
      plugins.set(plugin.manifest.platform, plugin);
    } catch (error) {
      log.warn(`Failed to load plugin "${name}":`, error);
    }
  }
  return [...plugins.values()];
});

async function loadSinglePlugin(folder: string): Promise<LoadedPlugin> {
  const manifest: IMPluginManifest = await readJson(`${folder}/manifest.json`);
  const { platform, displayName, capabilities } = manifest;
  if (!platform || !displayName) throw new Error("Invalid manifest: missing platform or displayName");
  if (!isRecord(capabilities)) throw new Error("Invalid manifest: missing capabilities");
  const config = await readConfig(`${folder}/config.json`);
  registerIMPlugin({
    manifest: {
      platform,
      displayName,
      shortLabel: manifest.shortLabel ?? platform.slice(0, 2).toUpperCase(),
      capabilities,
    },
    adapter: new GenericPluginAdapter(manifest, config),
    parseInbound: (payload) => parseManifestInbound(manifest, payload),
    fetchToken: tokenSourceOf(manifest),
  });
  return { manifest, config };
}

/**
 * People write these files by hand. `trim` also removes the byte order mark, with which some Windows editors begin a
 * file.
 */
async function readJson(path: string) {
  return JSON.parse((await readTextFile(path)).trim());
}

async function readConfig(path: string): Promise<IMPluginConfig> {
  try {
    return recordOf(await readJson(path));
  } catch {
    return {};
  }
}

function tokenSourceOf(manifest: IMPluginManifest): IMPluginRegistration["fetchToken"] {
  const { type, tokenUrl } = manifest.auth ?? {};
  if (type === "basic") {
    return async () => ({ token: "basic-auth-no-token", expiresAt: Date.now() + YEAR_MS });
  }
  if (type !== "oauth2_client_credentials" || !tokenUrl) return undefined;
  return (appId, appSecret) => fetchManifestToken(manifest, appId, appSecret);
}
