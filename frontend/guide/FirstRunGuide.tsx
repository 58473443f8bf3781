import { useState } from "react";
import { useSettingsStore } from "../settings/settingsStore.ts";
import { GuideModal } from "./GuideModal.tsx";
import { markGuideSeen, wasGuideSeen } from "./guideSeen.ts";

/** The guide to the first steps. It is not shown if the user has already opened the settings by himself. */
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
