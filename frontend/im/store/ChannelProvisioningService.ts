import { mkdir } from "../../shell/desktopBridge/fileSystem.ts";
import { homeDir } from "../../shell/desktopBridge/paths.ts";
import { format, getTexts } from "../../shell/i18n/language.ts";
import { imChannelTexts } from "../../shell/i18n/texts/imChannel.ts";
import { getPlatformDisplayName } from "../outbound/platforms.ts";

interface FileSystem {
  homeDir(): Promise<string>;
  mkdir(path: string, options: { recursive: boolean }): Promise<void>;
}

/** What a new channel is called, and the folder that all channels of a platform work in. */
export class ChannelProvisioningService {
  readonly #files: FileSystem;

  constructor(files: FileSystem) {
    this.#files = files;
  }

  getDefaultName(platform: string): string {
    return format(getTexts(imChannelTexts).newChannelName, { platform: getPlatformDisplayName(platform) });
  }

  getWorkspaceDirectory(platform: string): string {
    const name = platform.trim().toLowerCase();
    return name.replace(/[^a-z0-9_-]+/g, "-") || "channel";
  }

  /** Makes the folder where it is missing, and gives its path. */
  async ensureWorkspace(platform: string): Promise<string> {
    const home = (await this.#files.homeDir()).replaceAll("\\", "/").replace(/\/$/, "");
    const folder = `${home}/.tavo/workspace/${this.getWorkspaceDirectory(platform)}`;
    await this.#files.mkdir(folder, { recursive: true });
    return folder;
  }
}

export const channelProvisioningService = new ChannelProvisioningService({ homeDir, mkdir });
