import { join } from "node:path";
import { openTray } from "../../desktop/system/tray/openTray.ts";
import type { Tray } from "../../desktop/system/tray/Tray.ts";
import type { AppWindow } from "../../desktop/window/AppWindow.ts";
import { log } from "../log.ts";
import { mainT } from "./mainT.ts";

/** The program's tray icon: it brings the window back, and quits. Nothing where the system shows none. */
export async function openAppTray(
  window: AppWindow,
  resources: string,
  quit: () => void,
): Promise<Tray | undefined> {
  const show = () => void window.show();
  try {
    return await openTray({
      id: "tavoagent",
      tooltip: "TavoAgent",
      png: join(resources, "icon", "tavo-tray.png"),
      ico: join(resources, "icon", "tavo-tray.ico"),
      menu: [{ label: mainT().trayShow, choose: show }, null, { label: mainT().trayQuit, choose: quit }],
      onClick: show,
      onSessionEnd: quit,
    });
  } catch (error) {
    log("TavoAgent", "The tray icon could not be shown:", error);
    return undefined;
  }
}
