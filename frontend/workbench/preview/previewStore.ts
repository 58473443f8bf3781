import { create } from "zustand";
import { command } from "../../browser/panel/panelCommands.ts";
import { useSettingsStore } from "../../settings/settingsStore.ts";
import { isPictureAddress } from "./rendererType.ts";

interface PreviewState {
  /** The data address of a picture from the chat that is no file. The workbench shows it in a tab of its own. */
  previewFilePath: string | null;
  /** Shows a file in its tab, or a picture by its data address. If the user asked for it, a folded panel unfolds. */
  openPreview: (path: string, isAsked?: boolean) => void;
  closePreview: () => void;
}

export const usePreviewStore = create<PreviewState>()((set) => ({
  previewFilePath: null,
  openPreview(path, isAsked = true) {
    if (isAsked) useSettingsStore.getState().setRightPanelCollapsed(false);
    if (isPictureAddress(path)) {
      set({ previewFilePath: path });
      command(({ show }) => show());
    } else {
      set({ previewFilePath: null });
      command(({ openFile }) => openFile(path));
    }
  },
  closePreview: () => set({ previewFilePath: null }),
}));
