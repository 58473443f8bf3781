import { Info, Settings, SlidersHorizontal } from "lucide-react";
import type { Feature, SettingsTab } from "../shell/features/Feature.ts";
import { readView } from "../shell/features/FeatureView.tsx";
import { startSettings } from "./startSettings.ts";

const settingsTabs: SettingsTab[] = [
  {
    id: "ai-services",
    rank: 20,
    icon: Settings,
    label: (t) => t.settings.aiServices,
    load: () => import("./views/providers/AIServicesSection.tsx"),
  },
  {
    id: "general",
    rank: 60,
    icon: SlidersHorizontal,
    label: (t) => t.settings.general,
    load: () => import("./views/GeneralSection.tsx"),
  },
  {
    id: "about",
    rank: 70,
    icon: Info,
    label: (t) => t.settings.about,
    load: () => import("./views/AboutSection.tsx"),
  },
];

export const settings: Feature = { settingsTabs, start: startSettings };

/** Loads the tabs' code while the splash screen is still shown, since the first screen leads straight to them. */
export function readSettingsTabs(): Promise<unknown> {
  return Promise.all(settingsTabs.map(({ load }) => readView(load)));
}
