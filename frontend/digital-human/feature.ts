import { Presentation } from "lucide-react";
import type { Feature } from "../shell/features/Feature.ts";

export const digitalHuman: Feature = {
  views: [
    {
      mode: "marlun",
      icon: Presentation,
      label: (t) => t.sidebar.digitalHuman,
      showsConversation: true,
      load: () => import("./pages/DigitalHumanPage.tsx"),
    },
  ],
  dialogs: [() => import("./presentation/PresentationLayer.tsx")],
  start: async () => {
    const { loadConfigurations } = await import("./products/configurations.ts");
    await loadConfigurations();
    return undefined;
  },
};
