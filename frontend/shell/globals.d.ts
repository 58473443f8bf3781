import type { MainWindowBridge, RuntimeConfiguration } from "../../shared/bridge.ts";

declare global {
  /** The bridge's objects exist in the desktop window alone; a plain web page has none of them. */
  interface Window extends Partial<MainWindowBridge> {
    /** What the bridge gave at start; members are missing when it gave nothing in time. */
    __TAVOAGENT_CONFIG__?: Partial<RuntimeConfiguration>;
    __TAVO_BOOT_STARTED_AT__?: number;
    /** Open the sign-in, and the user's advisor where this installation has an account service. */
    __tavoOpenLogin?: () => void;
    __tavoOpenCustomerService?: () => void;
    __tavoRootMounted?: boolean;
    /** The entry page has given up waiting and shows its failure text. */
    __tavoBootFailed?: boolean;
  }

  interface ImportMetaEnv {
    readonly TAVOAGENT_BUILD_API_BASE?: string;
    readonly TAVOAGENT_VERSION: string;
  }
  interface ImportMeta {
    readonly env: ImportMetaEnv;
  }
}
