import type { View, ViewStage } from "../../../desktop/views/View.ts";
import type { Rectangle } from "../../../shared/Rectangle.ts";
import { isBlankUrl } from "../navigationPolicy.ts";
import { livePage, type ManagedTab } from "./BrowserTabRegistry.ts";
import type { BrowserWorkspace } from "./BrowserWorkspace.ts";
import type { Workbenches } from "./Workbenches.ts";

/** Decides which page is on screen: that of the tab which the panel shows as selected, or none. */
export class PanelScreen {
  /** Something of the program's own, such as a dialog, covers the web page. */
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

  /** After a change in a workbench; one in the background changes nothing. */
  attachActiveView(workspace: BrowserWorkspace, focus: boolean): void {
    if (!this.#workbenches.isActive(workspace)) return;
    const view = this.#viewToShow(workspace);
    if (!view || this.overlayActive) this.#stage.hide(view);
    else if (this.#stage.view !== view) this.#stage.show(view);
    // While the agent is at work there, only the user's own click gives the page his keyboard.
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
    // The panel draws blank and failed pages itself, in its theme.
    return tab.state.loadError || isBlankUrl(tab.state.url) ? undefined : livePage(tab);
  }
}
