import type { BrowserPanelController } from "../../panel/BrowserPanelController.ts";
import type { ToolAnswer } from "../actionOutcomes.ts";
import { type BrowserToolInput, TOOL_PREFIX } from "../browserActions.ts";
import { AutomatedPage } from "./AutomatedPage.ts";
import { BatchTab } from "./BatchTab.ts";
import type { EmbeddedTool } from "./EmbeddedTool.ts";
import { elementTools } from "./elementTools.ts";
import { fileTools } from "./fileTools.ts";
import { readingTools } from "./readingTools.ts";
import { tabTools } from "./tabTools.ts";

const tools = new Map<string, EmbeddedTool>(
  Object.entries({ ...tabTools, ...elementTools, ...readingTools, ...fileTools }),
);

export interface EmbeddedBatch {
  panel: BrowserPanelController;
  conversationId: string;
  /** What runs in the page. */
  script: string;
  signal: AbortSignal;
}

/** Carries out the actions of one batch in the conversation's own tab, before the user's eyes. */
export class EmbeddedBrowserAutomation {
  readonly #batch: EmbeddedBatch;
  readonly #tab: BatchTab;

  constructor(batch: EmbeddedBatch) {
    this.#batch = batch;
    this.#tab = new BatchTab(batch.panel, batch.conversationId);
  }

  async invoke(toolName: string, input: BrowserToolInput): Promise<ToolAnswer> {
    const { panel, conversationId, script, signal } = this.#batch;
    const tool = tools.get(toolName.replace(TOOL_PREFIX, ""));
    if (!tool) throw new Error(`内嵌浏览器暂不支持工具：${toolName}`);
    const tab = this.#tab;
    const { tabId, view } = await tab.open();
    signal.throwIfAborted();
    const page = new AutomatedPage(view, script, signal);
    const value = await tool(input, page, {
      panel,
      conversationId,
      tab,
      tabId,
    });
    return { text: asText(value), isError: false };
  }

  stopLoading(): void {
    this.#tab.stopLoading();
  }

  /** Lets go of the tab. */
  dispose(): void {
    this.#tab.moveTo(null);
  }
}

function asText(value: unknown): string {
  if (typeof value === "string") return value;
  return value === undefined || value === null ? "" : JSON.stringify(value);
}
