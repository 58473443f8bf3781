import { mkdir } from "../../shell/desktopBridge/fileSystem.ts";
import { homeDir } from "../../shell/desktopBridge/paths.ts";

interface FileSystem {
  homeDir(): Promise<string>;
  mkdir(path: string, options: { recursive: boolean }): Promise<void>;
}

const DISPLAY_NAME_BY_PLATFORM: Record<string, string> = {
  feishu: "飞书",
  dingtalk: "钉钉",
  wecom: "企业微信",
  slack: "Slack",
  wechat: "微信",
};

/** Gives a new channel its default name, and the folder in which all channels of its platform work. */
export class ChannelProvisioningService {
  readonly #files: FileSystem;

  constructor(files: FileSystem) {
    this.#files = files;
  }

  getDefaultName(platform: string): string {
    const name = Object.hasOwn(DISPLAY_NAME_BY_PLATFORM, platform)
      ? DISPLAY_NAME_BY_PLATFORM[platform]
      : platform;
    return `Tavo外贸助理-${name}`;
  }

  getWorkspaceDirectory(platform: string): string {
    const name = platform.trim().toLowerCase();
    return name.replace(/[^a-z0-9_-]+/g, "-") || "channel";
  }

  /** Creates the platform's folder if it is missing, and returns its path. */
  async ensureWorkspace(platform: string): Promise<string> {
    const home = (await this.#files.homeDir()).replaceAll("\\", "/").replace(/\/$/, "");
    const folder = `${home}/.tavo/workspace/${this.getWorkspaceDirectory(platform)}`;
    await this.#files.mkdir(folder, { recursive: true });
    return folder;
  }
}

export const channelProvisioningService = new ChannelProvisioningService({ homeDir, mkdir });
