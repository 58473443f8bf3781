import {
  ChartColumn,
  CircleDollarSign,
  Globe,
  type LucideIcon,
  Mail,
  MessagesSquare,
  Users,
} from "lucide-react";
import type { compactPanelTexts } from "../../shell/i18n/texts/compactPanel.ts";

export type FeatureId = keyof (typeof compactPanelTexts)["zh-CN"]["home"]["features"];

/** The tasks that the voice panel's home screen offers, in their order. */
export const FEATURES: readonly { id: FeatureId; icon: LucideIcon }[] = [
  { id: "findCustomers", icon: Users },
  { id: "customsData", icon: Globe },
  { id: "outreachLetter", icon: Mail },
  { id: "quote", icon: CircleDollarSign },
  { id: "marketAnalysis", icon: ChartColumn },
  { id: "multilingual", icon: MessagesSquare },
];
