import { useBrowserPanelStore } from "../../browser/browserPanelStore.ts";
import { command } from "../../browser/panel/panelCommands.ts";
import { useSettingsStore } from "../../settings/settingsStore.ts";
import type { Stop } from "../../shell/features/Feature.ts";

/** The user has folded the panel himself. Until he unfolds it, new tabs leave it folded. */
let isFoldedByHand = false;

/** Called when the user unfolds the panel. Shows the tabs of the open conversation, or the launcher if it has none. */
export function unfoldPanel(): void {
  useSettingsStore.getState().setRightPanelCollapsed(false);
  command(({ show }) => show());
}

/** Called when the user folds the panel. */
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
      // When a tab is closed, another one becomes active. That is nothing new, so the panel stays folded.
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
