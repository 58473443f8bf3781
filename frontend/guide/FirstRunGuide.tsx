import { useState } from "react";
import { useSettingsStore } from "../settings/settingsStore.ts";
import { GuideModal } from "./GuideModal.tsx";
import { markGuideSeen, wasGuideSeen } from "./guideSeen.ts";

/** Stays out of the way of a user who has found the settings before it came. */
export default function FirstRunGuide() {
  const [open, setOpen] = useState(() => !wasGuideSeen() && !useSettingsStore.getState().systemSettingsOpen);
  return (
    <GuideModal
      open={open}
      onClose={() => {
        setOpen(false);
        markGuideSeen();
      }}
      onNavigateToAIServices={() => useSettingsStore.getState().openSystemSettings("ai-services")}
    />
  );
}
