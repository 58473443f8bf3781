import { randomBytes } from "node:crypto";
import type { AppWindow } from "../../desktop/window/AppWindow.ts";
import { FileGpuCrashMarkerStore } from "../../desktop/window/FileGpuCrashMarkerStore.ts";
import type { RuntimeConfiguration } from "../../shared/bridge.ts";
import type { LocalPort } from "../api/LocalPort.ts";
import { createTokenCheck, type TokenCheck } from "../api/requestChecks.ts";
import type { Build } from "../build.ts";
import { ProjectRegistryRepository } from "../conversations/projects/ProjectRegistryRepository.ts";
import { initializeProductEdition } from "../edition/editionMarker.ts";
import type { ProductEditionPolicy } from "../edition/editionPolicies.ts";
import { GuardedFiles } from "../storage/GuardedFiles.ts";
import type { UserDataPathPolicy } from "../storage/UserDataPathPolicy.ts";
import { connectWindowBridge } from "../window/WindowBridgeHandlers.ts";
import { recoverFromCrashes } from "../window/WindowRecoveryManager.ts";

export interface HostContext {
  dataDirectory: string;
  build: Build;
  edition: ProductEditionPolicy;
  /** Folder for what all of the user's data folders share, such as projects and skills. */
  homeStateDirectory: string;
  projects: ProjectRegistryRepository;
  guardedFiles: GuardedFiles;
  isToken: TokenCheck;
  isPreviewKey(path: string, key: unknown): Promise<boolean>;
  /**
   * False in headless mode, where the desktop program may be running on the same data. Ask this before keeping anything
   * that only one process may keep.
   */
  ownsData: boolean;
  /** The API's port; undefined where there is no API. */
  port: LocalPort | undefined;
  apiPort: number;
  /** DevTools port at which a test can attach to the program's browsers. */
  debugPort: number | undefined;
  /** Folder of the built pages, and of the scripts that are put into pages. */
  pagesFolder: string;
  /** Undefined when the host runs without a window. */
  window: AppWindow | undefined;
  /** Whether the pages are shown by the user's own browser, not by a window of the program. */
  webMode: boolean;
  quit: () => void;
  isQuitting: () => boolean;
}

interface StartedHost {
  build: Build;
  port?: LocalPort | undefined;
  debugPort?: number | undefined;
  paths: UserDataPathPolicy;
  /** The API's address; undefined in headless mode. */
  apiBase: string | undefined;
  pagesFolder: string;
  window: AppWindow | undefined;
  webMode?: boolean;
  hasTray: () => Promise<boolean>;
  quit: () => void;
  isQuitting: () => boolean;
}

/**
 * Makes what the window's bridge and the services share. That is enough for the page to start, before the API is ready.
 */
export function createHostContext({
  build,
  port,
  debugPort,
  paths,
  apiBase = "",
  pagesFolder,
  window,
  webMode = false,
  hasTray,
  quit,
  isQuitting,
}: StartedHost): {
  context: HostContext;
  configuration: RuntimeConfiguration;
} {
  const dataDirectory = paths.resolve();
  const guardedFiles = new GuardedFiles(dataDirectory);
  if (apiBase !== "") guardedFiles.add("projects", paths.projectRegistryPath(), Array.isArray);
  const projects = new ProjectRegistryRepository(paths.projectRegistryPath());
  const edition = initializeProductEdition(build, dataDirectory);
  const apiToken = randomBytes(32).toString("base64url");
  const { services, defaultAdvisor } = build;
  const configuration = { apiToken, apiBase, businessEdition: edition.edition, services, defaultAdvisor };
  const homeStateDirectory = paths.homeStateDirectory();
  const isToken = createTokenCheck(apiToken);
  const apiPort = Number(URL.parse(apiBase)?.port ?? 0);
  if (window) {
    const repairFirewall = async () => {
      const { FirewallRepair } = await import("../system/FirewallRepair.ts");
      return new FirewallRepair(apiPort).repairBackendFirewall();
    };
    connectWindowBridge(window, { configuration, projects, hasTray, repairFirewall, quit });
    recoverFromCrashes(window, new FileGpuCrashMarkerStore(dataDirectory));
  }
  return {
    context: {
      dataDirectory,
      build,
      edition,
      homeStateDirectory,
      projects,
      guardedFiles,
      isToken,
      async isPreviewKey(path, key) {
        const { previewKey } = await import("../../shared/previewKey.ts");
        return createTokenCheck(previewKey(path, apiToken))(key);
      },
      ownsData: apiBase !== "",
      port,
      apiPort,
      debugPort,
      pagesFolder,
      window,
      webMode,
      quit,
      isQuitting,
    },
    configuration,
  };
}
