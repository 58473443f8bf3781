import type { BrowserPanelController } from "../../panel/BrowserPanelController.ts";
import type { BrowserToolInput } from "../browserActions.ts";
import type { AgentTab } from "./AgentTab.ts";
import type { AutomatedPage } from "./AutomatedPage.ts";

/** What all browser tools of one call are given. */
export interface Workplace {
  panel: BrowserPanelController;
  conversationId: string;
  tab: AgentTab;
}

export interface PageWorkplace extends Workplace {
  tabId: string;
}

/** A tool that works in the page of the agent's tab. It returns what the model is to read. */
export type EmbeddedTool = (
  input: BrowserToolInput,
  page: AutomatedPage,
  place: PageWorkplace,
) => Promise<unknown>;

/** A tool that needs no page, and so works even when the agent's tab is closed. */
export type TabTool = (input: BrowserToolInput, place: Workplace) => Promise<unknown>;
