import type { LucideIcon } from "lucide-react";
import type { ViewLoader } from "../../shell/features/Feature.ts";

/** What connects a product with its figure. Further members of a configuration file are kept. */
export interface DigitalHumanConfig {
  shareCode: string;
  displayInstanceId: string;
  /** Empty: none. */
  wakeWord: string;
  /** "limited": the knowledge-base screen listens only while its switch is on. */
  demoMode?: "free" | "limited";
}

/** A text of the configuration that the user fills in; its labels stand in the texts by this key. */
export interface ConfigField {
  key: "shareCode" | "displayInstanceId" | "wakeWord";
  required?: boolean;
}

/** One way to present the agent at work on a large screen. Name and description are in the texts, by its id. */
export interface DigitalHumanProduct {
  id: "velmo" | "warroom" | "warroomPortrait" | "knowledgeBase";
  icon: LucideIcon;
  configSchema: readonly ConfigField[];
  defaultConfig: DigitalHumanConfig;
  /** Its configuration file, in the data folder or beside the program. */
  localConfigFile: string;
  /** The stage's own size in pixels; it is scaled to the screen. */
  canvasAspectRatio: { width: number; height: number };
  MainView: ViewLoader<MainViewProps>;
}

export interface MainViewProps {
  product: DigitalHumanProduct;
  /** Ready for use: the account's values, where it has this product, are in it already. */
  config: DigitalHumanConfig;
  /** The conversation to go on with; without one the first task begins a new one. */
  conversationId?: string;
  /**
   * False while the window is not in full screen: then nobody sees the screen. Only the stage may stand there, so
   * that the figure stays connected; whatever listens, speaks or runs tasks is mounted while this is true.
   */
  isShown: boolean;
  /** Ends the presentation. The frame has a control for it, and Escape does it too. */
  onClose: () => void;
}
