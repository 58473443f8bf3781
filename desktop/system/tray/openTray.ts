import { HelperTray, helperTrayCommand } from "./HelperTray.ts";
import { StatusNotifierTray } from "./StatusNotifierTray.ts";
import type { Tray, TrayOptions } from "./Tray.ts";

/** Nothing where the system has no such icons at all. */
export async function openTray(options: TrayOptions): Promise<Tray | undefined> {
  if (process.platform === "linux") return StatusNotifierTray.open(options);
  return HelperTray.open(helperTrayCommand(process.platform, options), options);
}
