import { isElementReference } from "../../../../shared/pageAutomation.ts";
import { messageOf } from "../../../api/ApiFailure.ts";
import type { BrowserPanelController } from "../../panel/BrowserPanelController.ts";
import type { ToolAnswer } from "../actionOutcomes.ts";
import { type BrowserToolInput, TOOL_PREFIX } from "../browserActions.ts";
import type { AgentTab } from "./AgentTab.ts";
import { AutomatedPage } from "./AutomatedPage.ts";
import type { EmbeddedTool } from "./EmbeddedTool.ts";
import { elementTools } from "./elementTools.ts";
import { fileTools } from "./fileTools.ts";
import { readingTools } from "./readingTools.ts";
import { historyTools, tabTools } from "./tabTools.ts";

const pageTools = new Map<string, EmbeddedTool>(
  Object.entries({ ...historyTools, ...elementTools, ...readingTools, ...fileTools }),
);

/**
 * Tools that change something. Without an element's reference they would act on any page that happens to have such an
 * element, so they are refused where the user has led the tab to another page.
 */
const actingTools = new Set([...Object.keys(elementTools), "eval", "upload", "download"]);

export interface EmbeddedBatch {
  panel: BrowserPanelController;
  conversationId: string;
  tab: AgentTab;
  /** The script that does the automation's part inside a page. */
  script: string;
  signal: AbortSignal;
}

/** Carries out the actions of one tool call in the conversation's own tabs, where the user can watch. */
export class EmbeddedBrowserAutomation {
  readonly #batch: EmbeddedBatch;

  constructor(batch: EmbeddedBatch) {
    this.#batch = batch;
  }

  async invoke(toolName: string, input: BrowserToolInput): Promise<ToolAnswer> {
    const { tab } = this.#batch;
    const answer = await this.#run(toolName, input)
      .then(async (value) => ({ text: asText(value), isError: false, files: await tab.takeFiles() }))
      .catch((error) => ({ text: messageOf(error), isError: true }));
    return { ...answer, dialogs: tab.takeAnsweredDialogs() };
  }

  async #run(toolName: string, input: BrowserToolInput): Promise<unknown> {
    const { tab, script, signal } = this.#batch;
    const name = toolName.replace(TOOL_PREFIX, "");
    const tabTool = Object.hasOwn(tabTools, name) ? tabTools[name] : undefined;
    if (tabTool) {
      const told = await tabTool(input, this.#batch);
      tab.notePage();
      return told;
    }
    const tool = pageTools.get(name);
    if (!tool) throw new Error(`内嵌浏览器暂不支持工具：${toolName}`);
    const namesElement = [input.selector, input.source].some(isElementReference);
    const { tabId, view } = await tab.page(namesElement);
    signal.throwIfAborted();
    const page = new AutomatedPage(view, script, signal);
    // If the page is just changing to another document, wait for that first. Tools that wait themselves may be waiting
    // for this very document, and have a time limit of their own.
    if (!name.startsWith("wait")) await page.arrival();
    if (Object.hasOwn(elementTools, name)) await page.userPause();
    if (!namesElement && actingTools.has(name) && tab.isUsersPage(view)) {
      throw new Error(
        `用户已在这个标签中打开 ${view.url}，没有执行。请先 snapshot，或用 open 打开你自己的网页。`,
      );
    }
    const answer = await tool(input, page, { ...this.#batch, tabId });
    tab.notePage();
    return answer;
  }

  stopLoading(): void {
    const { panel, conversationId, tab } = this.#batch;
    if (tab.state) panel.stop(tab.state.id, conversationId).catch(() => {});
  }
}

function asText(value: unknown): string {
  if (typeof value === "string") return value;
  return value === undefined || value === null ? "" : JSON.stringify(value);
}
