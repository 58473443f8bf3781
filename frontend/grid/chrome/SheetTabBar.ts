/*
 * Draws one tab for each sheet name and turns clicks, drags, keys and menu choices into calls of
 * the commands it was given. Names and the active index come in through `show`, where the tabs are
 * rebuilt if a name differs. `#names` and `#tabs` share their indices, and each tab's listeners
 * keep the index they were built with, so the two lists must change together. Scrolling, resizing
 * and `show` all lead to `#updateNavState`, which sets the scroll buttons and the "More" button.
 */
import { button, h, isComposing, keepFocusOnPress, mark, place, textInput } from "../dom/elements.ts";
import { type IconName, icon } from "../dom/icons.ts";
import type { Lifetime } from "../dom/Lifetime.ts";
import { type TextKey, t } from "../texts/locale.ts";
import { Menu } from "./Popup.ts";

export type SheetMenuKey = "rename" | "duplicate" | "delete";

interface TabCommands {
  add(): void;
  show(index: number): void;
  /** Acts on the sheet whose tab was last right-clicked, `contextIndex`. */
  menu(key: SheetMenuKey): void;
  rename(index: number, name: string): void;
  move(from: number, to: number): void;
}

const SCROLL_STEP = 160;
/**
 * Pixels the pointer may move before a press counts as a drag: from 100, a move to 105 is still a
 * click, and 106 starts the drag.
 */
const DRAG_THRESHOLD = 5;
const TAB_MARGIN = 8;

/** The sheets' tabs. They only report what the user does with them; `Spreadsheet` owns and changes the sheets. */
export class SheetTabBar {
  readonly el: HTMLElement;
  /** The tab that was last right-clicked. */
  contextIndex: number | undefined;
  readonly #lifetime: Lifetime;
  readonly #commands: TabCommands;
  readonly #editable: boolean;
  readonly #strip = h("div", "tabs", { role: "tablist", "aria-label": t("tabBar.moreSheets") });
  readonly #marker = h("div", "tab-drop-marker", { hidden: "" });
  readonly #sheetMenu: Menu;
  readonly #allSheets: Menu;
  readonly #backward: HTMLButtonElement[];
  readonly #forward: HTMLButtonElement[];
  readonly #more: HTMLButtonElement;
  #names: string[] = [];
  #tabs: HTMLElement[] = [];
  #active = 0;

  constructor(lifetime: Lifetime, commands: TabCommands, editable: boolean) {
    this.#lifetime = lifetime;
    this.#commands = commands;
    this.#editable = editable;
    const strip = this.#strip;
    const tool = (glyph: IconName, key: TextKey, onClick: () => void) =>
      button("tool", { title: t(key), "aria-label": t(key) }, onClick, icon(glyph));
    // The distance is a function because the strip's width has to be read at the click; when the
    // buttons are made, the strip has no tabs yet.
    const scrollBy = (distance: () => number) => () => strip.scrollBy({ left: distance() });
    this.#backward = [
      tool(
        "first",
        "tabBar.firstSheet",
        scrollBy(() => -strip.scrollWidth),
      ),
      tool(
        "previous",
        "tabBar.prevSheet",
        scrollBy(() => -SCROLL_STEP),
      ),
    ];
    this.#forward = [
      tool(
        "next",
        "tabBar.nextSheet",
        scrollBy(() => SCROLL_STEP),
      ),
      tool(
        "last",
        "tabBar.lastSheet",
        scrollBy(() => strip.scrollWidth),
      ),
    ];
    const entry = (key: SheetMenuKey, glyph: IconName) => ({
      title: t(`contextmenu.${key}Sheet`),
      icon: glyph,
      disabled: key === "delete" && this.#names.length < 2,
      choose: () => commands.menu(key),
    });
    this.#sheetMenu = new Menu(lifetime, "menu sheet-menu", t("tabBar.moreSheets"), () => [
      [entry("rename", "edit"), entry("duplicate", "duplicate")],
      [entry("delete", "trash")],
    ]);
    this.#allSheets = new Menu(lifetime, "menu", t("tabBar.moreSheets"), () => [
      this.#names.map((title, index) => ({
        title,
        checked: index === this.#active,
        choose: () => commands.show(index),
      })),
    ]);
    this.#more = tool("more", "tabBar.moreSheets", () => this.#allSheets.toggleBy(this.#more, "above"));
    const add = editable ? [tool("add", "tabBar.addSheet", commands.add)] : [];
    const navigation = h("div", "tab-navigation", {}, ...this.#backward, ...this.#forward);
    this.el = h(
      "div",
      "tab-bar",
      {},
      navigation,
      strip,
      this.#more,
      ...add,
      this.#marker,
      this.#sheetMenu.el,
      this.#allSheets.el,
    );
    keepFocusOnPress(this.el);
    strip.addEventListener("scroll", () => this.#updateNavState());
    strip.addEventListener(
      "wheel",
      (event) => {
        // A mostly sideways gesture is left to the browser. A vertical one is turned into sideways
        // scrolling, and `preventDefault` needs the listener to be non-passive.
        if (Math.abs(event.deltaY) <= Math.abs(event.deltaX)) return;
        event.preventDefault();
        strip.scrollBy({ left: event.deltaY });
      },
      { passive: false },
    );
    // `#updateNavState` may show the "More" button, which resizes the strip again. Within the observer's callback the
    // browser would report that as a loop, so it waits for the next frame.
    lifetime.observeSize(strip, () => lifetime.nextFrame(() => this.#updateNavState()));
  }

  /**
   * Tabs are built anew only when names have changed: the first click of a double click shows the sheet, and the second
   * has to hit the same element.
   */
  show(names: string[], active: number): void {
    // The array is kept, not copied. A caller must pass a new one when names change, because an
    // array changed in place would be compared with itself and the tabs would stay as they were.
    if (names.length !== this.#names.length || names.some((name, index) => name !== this.#names[index])) {
      // The open list and `contextIndex` refer to positions in the old names, so both are dropped.
      this.#allSheets.hide();
      this.contextIndex = undefined;
      this.#names = names;
      this.#tabs = names.map((name, index) => this.#tab(name, index));
      this.#strip.replaceChildren(...this.#tabs);
    }
    this.#active = active;
    this.#tabs.forEach((tab, index) => {
      tab.ariaSelected = String(index === active);
      // Only the active tab can be reached with the Tab key; the arrow keys lead on from there.
      tab.tabIndex = index === active ? 0 : -1;
    });
    this.#lifetime.nextFrame(() => this.#scrollActiveIntoView());
  }

  startRename(index: number): void {
    const [tab, name] = [this.#tabs[index], this.#names[index]];
    if (!tab || name === undefined || tab.querySelector("input")) return;
    const field = textInput("tab-name", t("contextmenu.renameSheet"), { value: name });
    // Taking the focused field out of the tab can fire "blur", which would call `end` a second
    // time. The flag lets only the first call report a name.
    let ended = false;
    const end = (text: string) => {
      if (ended) return;
      ended = true;
      // The text is put back here because an unchanged name makes `show` keep the tab, which would
      // leave the field in it. An empty text or Escape reports the old name.
      tab.textContent = name;
      this.#commands.rename(index, text.trim() || name);
    };
    field.addEventListener("blur", () => end(field.value));
    field.addEventListener("keydown", (event) => {
      // Keeps typing away from the tab's own arrow keys and from other handlers further up.
      event.stopPropagation();
      // While an input method is composing, Enter and Escape belong to it and must not end the
      // renaming.
      if (isComposing(event)) return;
      if (event.key === "Enter") field.blur();
      if (event.key === "Escape") end(name);
    });
    tab.replaceChildren(field);
    field.focus();
    field.select();
  }

  /** Ends the renaming of a tab, since a press in the bar does not take the keyboard focus from the name field. */
  finishRename(): void {
    this.#strip.querySelector("input")?.blur();
  }

  #tab(name: string, index: number): HTMLElement {
    const tab = h("div", "tab", { role: "tab", title: name }, name);
    tab.addEventListener("mousedown", (event) => {
      // A press inside the name field only moves its caret; it must not end the renaming or start
      // a drag.
      if (event.button !== 0 || event.target instanceof HTMLInputElement) return;
      this.finishRename();
      // With dragging possible, the sheet is shown only on release, once it is clear that the
      // press was no drag. Otherwise it is shown at once.
      if (this.#editable) this.#followPress(index, event.clientX);
      else this.#commands.show(index);
    });
    tab.addEventListener("keydown", ({ key }) => {
      // Other keys give `NaN`, which finds no tab, just as a step beyond either end does.
      const neighbour = index + ({ ArrowLeft: -1, ArrowRight: 1 }[key] ?? Number.NaN);
      if (!this.#tabs[neighbour]) return;
      this.#commands.show(neighbour);
      this.#tabs[neighbour].focus();
    });
    if (!this.#editable) return tab;
    tab.addEventListener("dblclick", () => this.startRename(index));
    tab.addEventListener("contextmenu", () => {
      const { left, top } = tab.getBoundingClientRect();
      // Comes before `contextIndex` is set, because a reported name can lead to `show`, which
      // clears that index.
      this.finishRename();
      this.contextIndex = index;
      this.#sheetMenu.show(({ height }) => ({ left, top: top - 1 - height }));
    });
    return tab;
  }

  #followPress(index: number, startX: number): void {
    const tab = this.#tabs[index] as HTMLElement;
    let target: number | undefined;
    this.#lifetime.trackPointer(
      ({ clientX }) => {
        // Once `target` is set the press remains a drag, even if the pointer returns to where it
        // started.
        if (target === undefined && Math.abs(clientX - startX) <= DRAG_THRESHOLD) return;
        target = this.#findTabDropIndex(clientX);
        mark(tab, "dragging", true);
        // The marker stands where the tab will land: after the target when it moves to the right.
        const { left = 0, right = 0 } = this.#tabs[target]?.getBoundingClientRect() ?? {};
        // The marker is placed from the bar's left edge, so the bar's own position in the window
        // is subtracted.
        place(this.#marker, {
          left: (target > index ? right : left) - this.el.getBoundingClientRect().left - 1,
        });
        this.#marker.hidden = false;
      },
      () => {
        mark(tab, "dragging", false);
        this.#marker.hidden = true;
        if (target === undefined) this.#commands.show(index);
        else this.#commands.move(index, target);
      },
    );
  }

  #findTabDropIndex(x: number): number {
    // Finds the first tab whose middle lies right of the pointer. With three tabs 100 wide from 0,
    // x = 160 gives index 2, and x = 300 lies beyond all the middles, so the last index is used.
    const index = this.#tabs.findIndex((tab) => {
      const { left, width } = tab.getBoundingClientRect();
      return left + width / 2 > x;
    });
    return index < 0 ? this.#tabs.length - 1 : index;
  }

  #scrollActiveIntoView(): void {
    this.#updateNavState();
    const tab = this.#tabs[this.#active]?.getBoundingClientRect();
    const strip = this.#strip.getBoundingClientRect();
    // Scrolls just far enough to reveal the tab and a small margin: a tab at 20 in a strip
    // starting at 50 scrolls by -38.
    if (tab && tab.left < strip.left) this.#strip.scrollBy({ left: tab.left - strip.left - TAB_MARGIN });
    else if (tab && tab.right > strip.right)
      this.#strip.scrollBy({ left: tab.right - strip.right + TAB_MARGIN });
  }

  #updateNavState(): void {
    const { scrollWidth, clientWidth, scrollLeft } = this.#strip;
    // One pixel of tolerance, since `scrollLeft` can be a fraction while the two widths are whole
    // numbers.
    for (const tool of this.#backward) tool.disabled = scrollLeft <= 1;
    for (const tool of this.#forward) tool.disabled = scrollLeft >= scrollWidth - clientWidth - 1;
    // Add the room that the "More" button takes up. Otherwise the tabs might lack room only because the button is
    // there, and it would never go away.
    const ownRoom = this.#more.hidden ? 0 : this.#more.offsetWidth + 2;
    // With tabs 500 wide, a strip of 470 and a visible button of 30, 500 <= 470 + 32 + 1 holds, so
    // the button goes and the tabs fit.
    this.#more.hidden = scrollWidth <= clientWidth + ownRoom + 1;
    // The list opens from this button, so it must not stay open without it.
    if (this.#more.hidden) this.#allSheets.hide();
  }
}
