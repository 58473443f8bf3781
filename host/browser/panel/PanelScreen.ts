import type { View, ViewStage } from "../../../desktop/views/View.ts";
import type { Rectangle } from "../../../shared/Rectangle.ts";
import { isBlankUrl } from "../navigationPolicy.ts";
import { livePage, type ManagedTab } from "./BrowserTabRegistry.ts";
import type { BrowserWorkspace } from "./BrowserWorkspace.ts";
import type { Workbenches } from "./Workbenches.ts";

/** Decides which web page is on screen: that of the selected tab, or none. */
export class PanelScreen {
  /** Whether the program itself shows something above the web page, such as a dialog. */
  overlayActive = false;
  readonly #workbenches: Workbenches;
  readonly #stage: ViewStage;

  constructor(workbenches: Workbenches, stage: ViewStage) {
    this.#workbenches = workbenches;
    this.#stage = stage;
  }

  setBounds({ x, y, width, height }: Rectangle): void {
    const whole = (value: number) => Math.max(0, Math.round(value) || 0);
    this.#stage.setBounds({ x: whole(x), y: whole(y), width: whole(width), height: whole(height) });
  }

  /** Shows the page that fits the workbench's present state. Does nothing for a conversation in the background. */
  attachActiveView(workspace: BrowserWorkspace, focus: boolean): void {
    if (!this.#workbenches.isActive(workspace)) return;
    const view = this.#viewToShow(workspace);
    if (!view || this.overlayActive) this.#stage.hide(view);
    else if (this.#stage.view !== view) this.#stage.show(view);
    // While the agent works in the page, it must not take the keyboard from what the user is typing. Only his own click
    // gives it the focus.
    if (focus && this.#stage.view && !workspace.agentStatus.busy) this.#stage.focus();
  }

  detachAttachedView(): void {
    this.#stage.hide();
  }

  shows({ view }: ManagedTab): boolean {
    return view !== undefined && view === this.#stage.view;
  }

  #viewToShow({ visible, selectedBrowserTab: tab, registry }: BrowserWorkspace): View | undefined {
    if (!visible || !tab || tab !== registry.getActive()) return undefined;
    // For blank pages and failed loads the panel draws its own screen, in the program's theme.
    return tab.state.loadError || isBlankUrl(tab.state.url) ? undefined : livePage(tab);
  }
}
