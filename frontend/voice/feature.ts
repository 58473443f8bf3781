import type { Feature } from "../shell/features/Feature.ts";
import { serviceAddress } from "../shell/services.ts";
import { panelAsked } from "./panel/panelAsked.ts";

export const voice: Feature = {
  dialogs: [() => import("./panel/CompactPanelLayer.tsx")],
  composerTools: [
    {
      isOffered: () => serviceAddress("account") !== undefined,
      load: () => import("./dictation/VoiceInputButton.tsx"),
    },
  ],
  onBrandClicks: () => panelAsked.emit(),
};
