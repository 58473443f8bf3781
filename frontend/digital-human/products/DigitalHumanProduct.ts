import type { LucideIcon } from "lucide-react";
import type { ViewLoader } from "../../shell/features/Feature.ts";

/** How a product connects to its avatar. Other fields of a configuration file are kept when it is saved. */
export interface DigitalHumanConfig {
  shareCode: string;
  displayInstanceId: string;
  /** The word with which a request may begin; empty if there is none. */
  wakeWord: string;
  /** "limited": the knowledge-base screen has a switch for visitors, which turns the avatar's listening on and off. */
  demoMode?: "free" | "limited";
}

/** A value of the configuration that the user fills in. */
export interface ConfigField {
  key: "shareCode" | "displayInstanceId" | "wakeWord";
  required?: boolean;
}

/** One way to present the agent at work on a large screen. Its name and description are in the texts, by its `id`. */
export interface DigitalHumanProduct {
  id: "velmo" | "warroom" | "warroomPortrait" | "knowledgeBase";
  icon: LucideIcon;
  configSchema: readonly ConfigField[];
  defaultConfig: DigitalHumanConfig;
  /** The name of its configuration file, which is in the data folder or beside the program. */
  localConfigFile: string;
  /** The size of the product's stage in pixels, before the stage is scaled to the display. */
  canvasAspectRatio: { width: number; height: number };
  MainView: ViewLoader<MainViewProps>;
}

export interface MainViewProps {
  product: DigitalHumanProduct;
  /** The complete configuration. If the account has this product, its values are already included. */
  config: DigitalHumanConfig;
  /** The conversation to continue. If undefined, the first task begins a new one. */
  conversationId?: string;
  /**
   * False while the window is not in full screen and nobody can see the product. Only the stage may be mounted then, so
   * that the avatar stays connected. Whatever listens, speaks or runs tasks may be mounted only while this is true.
   */
  isShown: boolean;
  /** Ends the presentation. A product need not call it: `PresentationFrame` has a button for it and heeds Escape. */
  onClose: () => void;
}
