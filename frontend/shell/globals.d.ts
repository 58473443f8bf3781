import type { MainWindowBridge, RuntimeConfiguration } from "../../shared/bridge.ts";

declare global {
  /** The bridge's objects exist only in the program's own window. In the user's browser none of them does. */
  interface Window extends Partial<MainWindowBridge> {
    /** The host's configuration; undefined until it has arrived. */
    __TAVOAGENT_CONFIG__?: Partial<RuntimeConfiguration>;
    __TAVO_BOOT_STARTED_AT__?: number;
    /**
     * Opens the sign-in dialog. `__tavoOpenCustomerService` shows how to reach the user's advisor, and exists only
     * where this installation has an account service.
     */
    __tavoOpenLogin?: () => void;
    __tavoOpenCustomerService?: () => void;
    __tavoRootMounted?: boolean;
    /** Set by `index.html` when the start took too long and it shows its error text. */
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
