import { command } from "../../browser/panel/panelCommands.ts";
import { useSettingsStore } from "../../settings/settingsStore.ts";

/** Shows the tabs of the open conversation, or the launcher where it has none. */
export function unfoldPanel(): void {
  useSettingsStore.getState().setRightPanelCollapsed(false);
  command(({ show }) => show());
}

/** What the user does by hand. */
export function foldPanel(): void {
  useSettingsStore.getState().setRightPanelCollapsed(true);
  command(({ hide }) => hide());
}
