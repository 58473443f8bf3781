import type { BrowserPanelController } from "../../panel/BrowserPanelController.ts";
import type { BrowserToolInput } from "../browserActions.ts";
import type { AutomatedPage } from "./AutomatedPage.ts";
import type { BatchTab } from "./BatchTab.ts";

/** What the tools of one batch share. */
export interface Workplace {
  panel: BrowserPanelController;
  conversationId: string;
  tab: BatchTab;
}

/** Answers what the model is to read of it. */
export type EmbeddedTool = (
  input: BrowserToolInput,
  page: AutomatedPage,
  place: Workplace & { tabId: string },
) => Promise<unknown>;
