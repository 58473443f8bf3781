// The one function of the browser panel's popup menus: they tell the host which action was chosen.
import type { ToolbarMenuBridge } from "../shared/browserWindows.ts";
import { desktop } from "./channel.ts";

const menu: ToolbarMenuBridge = {
  invoke: (action) => desktop.invoke("browser-panel:toolbar-menu-action", action),
};

Object.defineProperty(globalThis, "__TAVOAGENT_TOOLBAR_MENU__", { value: menu, enumerable: true });
