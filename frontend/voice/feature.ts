import type { Feature } from "../shell/features/Feature.ts";
import { panelAsked } from "./panel/panelAsked.ts";

export const voice: Feature = {
  dialogs: [() => import("./panel/CompactPanelLayer.tsx")],
  onBrandClicks: () => panelAsked.emit(),
};
