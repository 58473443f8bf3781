import { HelperTray, helperTrayCommand } from "./HelperTray.ts";
import { StatusNotifierTray } from "./StatusNotifierTray.ts";
import type { Tray, TrayOptions } from "./Tray.ts";

/** Shows the tray icon. Resolves with undefined if the system can't show one. */
export async function openTray(options: TrayOptions): Promise<Tray | undefined> {
  if (process.platform === "linux") return StatusNotifierTray.open(options);
  return HelperTray.open(helperTrayCommand(process.platform, options), options);
}
