import { useEffect, useMemo, useState } from "react";
import { getTexts } from "../i18n/language.ts";
import { compactPanelModeTexts } from "../i18n/texts/compactPanelMode.ts";
import { useToastStore } from "../toasts/toastStore.ts";
import { PanelFullscreenController } from "./PanelFullscreenController.ts";

/** Whether the compact voice panel is shown. It exists only in full screen, and closes when the user leaves that. */
export function useCompactPanelMode(): { open: boolean; enter: () => void; close: () => void } {
  const [open, setOpen] = useState(false);
  const [controller] = useState(() => new PanelFullscreenController(document, () => setOpen(false)));
  useEffect(() => () => controller.close(), [controller]);
  return useMemo(
    () => ({
      open,
      enter() {
        setOpen(true);
        controller.enter().catch(() => {
          setOpen(false);
          const { refusedTitle: title, refusedHint: message } = getTexts(compactPanelModeTexts);
          useToastStore.getState().addToast({ type: "error", title, message, duration: 4000 });
        });
      },
      close() {
        setOpen(false);
        controller.close();
      },
    }),
    [open, controller],
  );
}
