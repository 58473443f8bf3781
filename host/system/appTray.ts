import { join } from "node:path";
import { openTray } from "../../desktop/system/tray/openTray.ts";
import type { Tray } from "../../desktop/system/tray/Tray.ts";
import { withinLimit } from "../../desktop/system/withinLimit.ts";
import type { AppWindow } from "../../desktop/window/AppWindow.ts";
import { ASK_TO_QUIT } from "../../shared/pages.ts";
import { log } from "../log.ts";
import { mainT } from "./mainT.ts";

const ANSWER_LIMIT_MS = 3000;

/**
 * Shows the program's tray icon, with which the user brings back the window, or quits. Undefined where the system shows
 * no such icon.
 */
export async function openAppTray(
  window: AppWindow,
  resources: string,
  quit: () => void,
): Promise<Tray | undefined> {
  const show = () => void window.show();
  /**
   * Lets the page ask the user whether he really wants to quit. If it has no question, or does not answer in time, the
   * program quits.
   */
  const askToQuit = async () => {
    const question = window.evaluate<boolean>(`globalThis.${ASK_TO_QUIT}?.()`);
    const isAsked = await withinLimit(question, ANSWER_LIMIT_MS, "The page is silent").catch(() => false);
    if (isAsked) show();
    else quit();
  };
  try {
    return await openTray({
      id: "tavoagent",
      tooltip: "TavoAgent",
      png: join(resources, "icon", "tavo-tray.png"),
      ico: join(resources, "icon", "tavo-tray.ico"),
      menu: [{ label: mainT().trayShow, choose: show }, null, { label: mainT().trayQuit, choose: askToQuit }],
      onClick: show,
      onSessionEnd: quit,
    });
  } catch (error) {
    log("TavoAgent", "The tray icon could not be shown:", error);
    return undefined;
  }
}
