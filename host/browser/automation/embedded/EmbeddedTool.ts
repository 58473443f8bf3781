import type { BrowserPanelController } from "../../panel/BrowserPanelController.ts";
import type { BrowserToolInput } from "../browserActions.ts";
import type { AgentTab } from "./AgentTab.ts";
import type { AutomatedPage } from "./AutomatedPage.ts";

/** What the tools of one batch share. */
export interface Workplace {
  panel: BrowserPanelController;
  conversationId: string;
  tab: AgentTab;
}

export interface PageWorkplace extends Workplace {
  tabId: string;
}

/** Works in the page of the agent's tab. Answers what the model is to read of it. */
export type EmbeddedTool = (
  input: BrowserToolInput,
  page: AutomatedPage,
  place: PageWorkplace,
) => Promise<unknown>;

/** Needs no page, and works when the agent's tab is closed. */
export type TabTool = (input: BrowserToolInput, place: Workplace) => Promise<unknown>;
