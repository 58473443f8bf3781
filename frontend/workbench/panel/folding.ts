import { useBrowserPanelStore } from "../../browser/browserPanelStore.ts";
import { command } from "../../browser/panel/panelCommands.ts";
import { useSettingsStore } from "../../settings/settingsStore.ts";
import type { Stop } from "../../shell/features/Feature.ts";

/** While it is set, only the user's own action unfolds the panel. */
let isFoldedByHand = false;

/** By the user: shows the tabs of the open conversation, or the launcher where it has none. */
export function unfoldPanel(): void {
  useSettingsStore.getState().setRightPanelCollapsed(false);
  command(({ show }) => show());
}

/** By the user. */
export function foldPanel(): void {
  isFoldedByHand = true;
  useSettingsStore.getState().setRightPanelCollapsed(true);
  command(({ hide }) => hide());
}

/** Unfolds the panel when the open conversation's workbench has something new to show. */
export function startUnfolding(): Stop {
  const stops = [
    useSettingsStore.subscribe(({ rightPanelCollapsed }) => {
      if (!rightPanelCollapsed) isFoldedByHand = false;
    }),
    useBrowserPanelStore.subscribe(({ snapshot }, { snapshot: before }) => {
      if (isFoldedByHand || snapshot.conversationId !== before.conversationId) return;
      const isOpened = snapshot.visible && !before.visible;
      // A closed tab makes another one active, which is nothing new.
      const hasNewTab =
        snapshot.activeWorkbenchTabId !== before.activeWorkbenchTabId &&
        snapshot.workbenchTabs.length >= Math.max(1, before.workbenchTabs.length);
      if (!isOpened && !hasNewTab) return;
      useSettingsStore.getState().setRightPanelCollapsed(false);
      if (!snapshot.visible) command(({ show }) => show({ focus: false }));
    }),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}
