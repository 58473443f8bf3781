import { withinLimit } from "../../../desktop/system/withinLimit.ts";
import { panelNotice } from "../../../shared/browserTabTexts.ts";
import { unlessAborted } from "../../../shared/unlessAborted.ts";
import { messageOf } from "../../api/ApiFailure.ts";
import { log } from "../../log.ts";
import type { BrowserPanelController } from "../panel/BrowserPanelController.ts";
import type { BrowserActionAdapter, BrowserActionResult } from "./BrowserActionAdapter.ts";
import { BROWSER_ACTION_TOOL } from "./browserActionTool.ts";
import { AgentTab } from "./embedded/AgentTab.ts";
import { EmbeddedBrowserAutomation } from "./embedded/EmbeddedBrowserAutomation.ts";
import type {
  AgentBrowserConfig,
  AgentBrowserProgram,
  BrowserMcpLaunchConfig,
} from "./outside/AgentBrowserProgram.ts";
import type { BrowserRelay } from "./outside/BrowserRelay.ts";
import type { OutsideAutomation } from "./outside/OutsideAutomation.ts";

const ENDPOINT_LIMIT_MS = 20_000;

export interface BrowserRuntimeContext {
  program: AgentBrowserProgram;
  relay: BrowserRelay;
  getBrowserPanelController: () => Promise<BrowserPanelController | undefined>;
  /** The script that does the automation's part inside a page. */
  pageScript: () => Promise<string>;
}

/**
 * Where a run of the agent browses: in TavoAgent's own browser, or in a window of the outside program `agent-browser`.
 * Decided once, as the run begins.
 */
export interface BrowserMode {
  embeddedMode: boolean;
  /** How `agent-browser` is started. Undefined for a run in the panel's tabs, which the host drives itself. */
  outsideProgram?: BrowserMcpLaunchConfig;
  /** The run's tab in the browser panel; undefined until its first action there. */
  tab?: AgentTab;
}

/** What belongs to one run of the agent. */
export interface BrowserRun {
  conversationId: string;
  mode: BrowserMode;
  actions: BrowserActionAdapter;
  outside: OutsideAutomation;
}

/** The browser behind the agent's `browser_action` tool. */
export class TavoBrowserRuntime {
  readonly #context: BrowserRuntimeContext;

  constructor(context: BrowserRuntimeContext) {
    this.#context = context;
  }

  async decideMode(): Promise<BrowserMode> {
    const { program, relay, getBrowserPanelController } = this.#context;
    const panel = await getBrowserPanelController().catch(() => undefined);
    let browser: AgentBrowserConfig;
    try {
      await panel?.initialize();
      await this.#startOwnBrowser();
      panel?.setError();
      if (panel) return { embeddedMode: true };
      browser = { cdp: await relay.open() };
    } catch (error) {
      panel?.setError(panelNotice("fallback", messageOf(error)));
      log("Tavo Browser", "Embedded CDP unavailable; using external browser fallback:", error);
      browser = { ownWindow: true };
    }
    return { embeddedMode: !browser.ownWindow, outsideProgram: await program.configure(browser) };
  }

  /** Starts the browser that shows the tabs, unless it runs. */
  async #startOwnBrowser(): Promise<void> {
    const failure = "无法读取 TavoAgent 动态 CDP 端口";
    try {
      await withinLimit(this.#context.relay.startBrowser(), ENDPOINT_LIMIT_MS, "It does not answer");
    } catch (cause) {
      throw new Error(failure, { cause });
    }
  }

  async invokeBrowserAction(
    run: BrowserRun,
    input: Record<string, unknown>,
    signal: AbortSignal,
  ): Promise<BrowserActionResult> {
    const { mode, conversationId, actions, outside } = run;
    const panel = mode.embeddedMode ? await this.#context.getBrowserPanelController() : undefined;
    if (panel) {
      mode.tab ??= new AgentTab(panel, conversationId);
      return this.#runInPanel(panel, mode.tab, run, input, signal);
    }
    const batch = actions.execute(input, (...call) => outside.invoke(...call), signal);
    return unlessAborted(signal, batch);
  }

  /** When the run is stopped, the call ends at once. Its last action goes on in the page, but the result is dropped. */
  async #runInPanel(
    panel: BrowserPanelController,
    tab: AgentTab,
    { conversationId, actions }: BrowserRun,
    input: Record<string, unknown>,
    signal: AbortSignal,
  ): Promise<BrowserActionResult> {
    const script = await this.#context.pageScript();
    // Without a workbench, the conversation could not show that the agent is at work.
    await panel.prepareSession(conversationId);
    signal.throwIfAborted();
    if (panel.isForegroundSession(conversationId)) await panel.show(conversationId, { focus: false });
    panel.setAgentStatus({ busy: true, toolName: BROWSER_ACTION_TOOL }, conversationId);
    const automation = new EmbeddedBrowserAutomation({ panel, conversationId, tab, script, signal });
    const endWork = tab.beginWork();
    const batch = actions.execute(input, (...call) => automation.invoke(...call), signal).finally(endWork);
    try {
      return await unlessAborted(signal, batch);
    } finally {
      if (signal.aborted) automation.stopLoading();
      panel.setAgentStatus({ busy: false }, conversationId);
    }
  }
}
