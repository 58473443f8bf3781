/*
 * Builds the toolbar's DOM from item descriptions and keeps it in step with the sheet. The
 * constructor turns the items into elements and, where their look depends on the sheet, registers
 * update closures; `reset` fetches one state and hands it to all of them. A press on a built-in
 * item reads the state afresh and reports an action, so the sheet is not changed here directly.
 * `resize` splits the same entry elements between the visible row and the overflow popup, so an
 * entry keeps its listeners and updates wherever it sits.
 */
import type { Actions, GridAction } from "../actions.ts";
import { button, h, keepFocusOnPress } from "../dom/elements.ts";
import { icon } from "../dom/icons.ts";
import type { Lifetime } from "../dom/Lifetime.ts";
import type { SheetModel } from "../model/SheetModel.ts";
import { isAutomaticBackground, isAutomaticColor } from "../paint/colors.ts";
import type { ExtraTool, GridSettings } from "../settings.ts";
import { t } from "../texts/locale.ts";
import { Tooltip } from "./Hints.ts";
import { Menu, Popup } from "./Popup.ts";
import { borderPalette, colorPalette, markChosen } from "./palettes.ts";
import { type ToolbarItem, type ToolbarState, toolbarItems } from "./toolbarItems.ts";

export interface ExtraTools {
  left?: ExtraTool<SheetModel>[];
  right?: ExtraTool<SheetModel>[];
}

/** The width of the bar's padding and its "More" button, in pixels. */
const RESERVED_WIDTH = 60;
/**
 * Pixels added per entry in `resize`, because `offsetWidth` and margins leave out any spacing the
 * row puts between entries.
 */
const GAP = 2;

/**
 * The actions that an item's popup offers. A palette offers the same action for every colour or side, so one example is
 * enough to tell whether it is allowed.
 */
function offeredBy(
  item: Exclude<ToolbarItem, { kind: "button" | "toggle" }>,
  state: ToolbarState,
): GridAction[] {
  // The choices of all groups count, since the opener stays enabled as long as one of them is
  // allowed.
  if (item.kind === "menu") return item.choices(state).flatMap((group) => group.map(({ action }) => action));
  if (item.kind === "color") return [{ type: "style", fields: {} }];
  return [{ type: "border", choice: { mode: "none", style: "thin", color: "" } }];
}

export class Toolbar {
  readonly el = h("div", "toolbar", { role: "toolbar" });
  readonly #lifetime: Lifetime;
  readonly #actions: Actions;
  readonly #state: () => ToolbarState;
  readonly #tooltip: Tooltip;
  readonly #row = h("div", "toolbar-row");
  readonly #overflow: Popup;
  readonly #more: HTMLElement;
  /**
   * Tools and dividers in display order. The list stays fixed, so `#widths` can match it by index
   * and `resize` can cut it in two.
   */
  readonly #entries: HTMLElement[];
  /**
   * Run in the order of registration. A menu relies on this: its header is refreshed before its
   * opener reads the header's text.
   */
  readonly #updates: ((state: ToolbarState) => void)[] = [];
  #widths: number[] | undefined;
  /**
   * How many leading entries are in the row; the rest are in the overflow popup.
   */
  #staying: number;

  constructor(
    lifetime: Lifetime,
    actions: Actions,
    state: () => ToolbarState,
    settings: GridSettings,
    extra: ExtraTools = {},
  ) {
    this.#lifetime = lifetime;
    this.#actions = actions;
    this.#state = state;
    this.#tooltip = new Tooltip(lifetime);
    // Empty groups are dropped, or a divider would stand at the edge or next to another one.
    const groups = [
      (extra.left ?? []).map((tool) => this.#extraTool(tool)),
      ...toolbarItems(settings).map((group) => group.map((item) => this.#item(item))),
      (extra.right ?? []).map((tool) => this.#extraTool(tool)),
    ].filter((group) => group.length > 0);
    // Dividers become entries of their own, so they are measured and moved like tools. Groups of 2
    // and 1 tools give 4 entries.
    this.#entries = groups.flatMap((group, place) =>
      place > 0 ? [h("span", "toolbar-divider"), ...group] : group,
    );
    this.#staying = this.#entries.length;
    this.#overflow = new Popup(lifetime, "toolbar-overflow", "group", t("toolbar.more"));
    const more = this.#opener("more", t("toolbar.more"), this.#overflow, icon("more"));
    this.#more = h("span", "toolbar-item toolbar-more", { hidden: "" }, more, this.#overflow.el);
    this.#row.append(...this.#entries);
    this.el.append(this.#row, this.#more, this.#tooltip.el);
    this.el.hidden = !settings.showToolbar;
    keepFocusOnPress(this.el);
  }

  reset(): void {
    if (this.el.hidden) return;
    const state = this.#state();
    for (const update of this.#updates) update(state);
  }

  /**
   * Moves the entries that do not fit into the popup of the "More" button. Their widths never change, and are measured
   * when the toolbar is first shown.
   */
  resize(width: number): void {
    // Without layout the widths would all read as zero and be kept for good, so measuring waits
    // until the bar has a width.
    if (!this.#widths && this.el.offsetWidth === 0) return;
    // The first measurement finds all entries still in the row, because `#staying` starts at the
    // full count. Inside a closed popup they could not be measured.
    this.#widths ??= this.#entries.map((entry) => {
      const { marginLeft, marginRight } = getComputedStyle(entry);
      return entry.offsetWidth + Number.parseInt(marginLeft, 10) + Number.parseInt(marginRight, 10) + GAP;
    });
    let total = RESERVED_WIDTH;
    // The filter serves as a running count: the total grows with each entry, so those that pass
    // are the first ones. With a width of 200 and entries of 50 each, the totals are 110, 160 and
    // 210, so two stay.
    const staying = this.#widths.filter((each) => {
      total += each;
      return total < width;
    }).length;
    // Most resizes leave the split as it is. Returning here keeps an open overflow popup open and
    // its elements in place.
    if (staying === this.#staying) return;
    this.#staying = staying;
    this.#overflow.hide();
    this.#row.replaceChildren(...this.#entries.slice(0, staying));
    this.#overflow.el.replaceChildren(...this.#entries.slice(staying));
    this.#more.hidden = staying === this.#entries.length;
  }

  #item(item: ToolbarItem): HTMLElement {
    // Both functions are taken off the object and called on their own, so they must work without
    // `this`.
    const { report, allows } = this.#actions;
    const { name, tip, enabled = () => true } = item;
    if (item.kind === "button" || item.kind === "toggle") {
      // A toggle asks for the opposite of what is active in the given state. When bold is on, a
      // press reports the action for off.
      const actionIn = (state: ToolbarState) =>
        item.kind === "button" ? item.action : item.action(!item.active(state));
      const tool = this.#tool(name, tip, () => report(actionIn(this.#state())), icon(item.icon));
      this.#updates.push((state) => {
        // The permission check uses the same action that a press would report in this state.
        tool.disabled = !enabled(state) || !allows(actionIn(state));
        if (item.kind === "toggle") tool.ariaPressed = String(item.active(state));
      });
      return tool;
    }
    const header = h("span", "tool-header");
    const popup = item.kind === "menu" ? this.#menu(item, header) : this.#palette(item, header);
    const opener = this.#opener(name, tip, popup, header, icon("arrow", "tool-arrow"));
    // Registered after the header's own update, so the text read here is current. A tip "Size"
    // with the header "12" is announced as "Size: 12"; a header without text leaves just the tip.
    this.#updates.push((state) => {
      if (item.kind === "menu") opener.ariaLabel = header.textContent ? `${tip}: ${header.textContent}` : tip;
      opener.disabled = !offeredBy(item, state).some(allows);
    });
    return h("span", "toolbar-item", {}, opener, popup.el);
  }

  #menu({ tip, header: shown, choices }: Extract<ToolbarItem, { kind: "menu" }>, header: HTMLElement): Popup {
    this.#updates.push((state) => header.replaceChildren(shown(state)));
    // The entries come from a function, so their check marks and actions follow the state at the
    // time of the call, not at construction. Each `action` is swapped for a `choose` callback that
    // reports it.
    return new Menu(this.#lifetime, "menu", tip, () =>
      choices(this.#state()).map((group) =>
        group.map(({ action, ...entry }) => ({ ...entry, choose: () => this.#actions.report(action) })),
      ),
    );
  }

  #palette(item: Extract<ToolbarItem, { kind: "color" | "border" }>, header: HTMLElement): Popup {
    const popup = new Popup(this.#lifetime, "palette-panel", "group", item.tip);
    // The popup is closed before the action is reported, so its closing cannot disturb what the
    // action shows or focuses.
    const choose: Actions["report"] = (action) => {
      popup.hide();
      this.#actions.report(action);
    };
    header.append(icon(item.icon));
    if (item.kind === "border") {
      popup.el.append(...borderPalette((choice) => choose({ type: "border", choice })));
      return popup;
    }
    const palette = colorPalette((color) => choose({ type: "style", fields: { [item.field]: color } }));
    const sample = h("span", "color-sample");
    popup.el.append(palette);
    header.append(sample);
    this.#updates.push(({ style }) => {
      const color = style[item.field];
      // An automatic colour has no fixed value to show. The text sample then follows the
      // surrounding text colour, and the background sample stays see-through.
      const [isAutomatic, themed] =
        item.field === "color" ? [isAutomaticColor, "currentColor"] : [isAutomaticBackground, "transparent"];
      sample.style.backgroundColor = isAutomatic(color) ? themed : color;
      markChosen(palette, color);
    });
    return popup;
  }

  #extraTool({ tip, icon: address, el, onClick }: ExtraTool<SheetModel>): HTMLElement {
    // The model is fetched at each press rather than captured. No update is registered for these
    // tools, so `reset` neither disables nor presses them.
    const press = () => {
      const { model } = this.#state();
      onClick(model.getData(), model);
    };
    return this.#tool("extra", tip, press, el ?? h("img", "icon", { src: address, alt: "" }));
  }

  #opener(name: string, tip: string, popup: Popup, ...children: Node[]): HTMLButtonElement {
    // The callback refers to `opener` before it is assigned, which works because it runs only on a
    // press.
    const opener = this.#tool(name, tip, () => popup.toggleBy(opener), ...children);
    opener.ariaHasPopup = "true";
    opener.ariaExpanded = "false";
    return opener;
  }

  #tool(name: string, tip: string, onClick: () => void, ...children: Node[]): HTMLButtonElement {
    const tool = button("tool", { "aria-label": tip, "data-tool": name }, onClick, ...children);
    this.#tooltip.attach(tool, tip);
    return tool;
  }
}
