// All that a popup menu of the browser panel can do.
import type { ToolbarMenuBridge } from "../shared/browserWindows.ts";
import { desktop } from "./channel.ts";

const menu: ToolbarMenuBridge = {
  invoke: (action) => desktop.invoke("browser-panel:toolbar-menu-action", action),
};

Object.defineProperty(globalThis, "__TAVOAGENT_TOOLBAR_MENU__", { value: menu, enumerable: true });
