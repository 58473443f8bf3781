import type { Actions } from "../actions.ts";
import type { AutoFilter } from "../cells/AutoFilter.ts";
import { button, h, isComposing, mark, place, textInput, uniqueId } from "../dom/elements.ts";
import { icon } from "../dom/icons.ts";
import type { Lifetime } from "../dom/Lifetime.ts";
import type { SortOrder } from "../sheetRecord.ts";
import { t } from "../texts/locale.ts";
import { gridButton } from "./forms.ts";
import { divider, Popup } from "./Popup.ts";

const ROW_HEIGHT = 28;
const ROWS_IN_VIEW = 8;
/**
 * The greatest height of the list's element in pixels. Browsers cut off elements of more than some millions of pixels,
 * so in a longer list each scrolled pixel stands for several.
 */
const LONGEST_LIST = 8_000_000;

const checkMark = () => h("span", "check", {}, icon("check"));

/** Whole numbers first and in rising order, then the other texts as they came. */
function inListOrder(texts: string[]): string[] {
  const { numbers = [], others = [] } = Object.groupBy(texts, (text) =>
    /^(0|[1-9]\d{0,9})$/.test(text) && Number(text) < 2 ** 32 - 1 ? "numbers" : "others",
  );
  return numbers.sort((a, b) => Number(a) - Number(b)).concat(others);
}

interface FilteredColumn {
  filter: AutoFilter;
  ci: number;
  /** The column's different values, each with the rows that have it. */
  items: ReadonlyMap<string, { length: number }>;
  /** The value as its cells show it, for example with a currency sign. */
  labelOf(value: string): string;
}

/**
 * The popup in which a user chooses a column's sort order and the values to show. Only the values in view are drawn: a
 * column may have a million. Typing reduces the list to the values that contain the text, and ticks them all.
 */
export class SortFilter {
  readonly popup: Popup;
  readonly #orders: [SortOrder, HTMLElement][];
  readonly #search = textInput("field", t("findReplace.title"), {
    placeholder: t("findReplace.placeholder"),
  });
  readonly #count = h("span", "entry-title");
  readonly #all = button("entry", { role: "checkbox" }, () => this.#toggleAll(), checkMark(), this.#count);
  readonly #rows = h("div", "filter-rows");
  readonly #list = h(
    "div",
    "filter-list",
    { role: "listbox", tabindex: 0, "aria-multiselectable": "true" },
    this.#rows,
  );
  readonly #confirm: HTMLButtonElement;
  #column: FilteredColumn | undefined;
  #sort: SortOrder | undefined;
  /** The column's values that contain the text in the search field. */
  #values: string[] = [];
  #checked = new Set<string>();
  /** The index in `#values` that the arrow keys have reached. */
  #current = 0;

  constructor(lifetime: Lifetime, { report }: Actions) {
    this.popup = new Popup(lifetime, "sort-filter", "dialog", t("toolbar.autofilter"));
    this.#orders = (["asc", "desc"] as const).map((order) => {
      const pick = () => {
        this.#sort = order;
        this.#draw();
      };
      return [
        order,
        button("entry", {}, pick, icon(order), h("span", "entry-title", {}, t(`sort.${order}`))),
      ];
    });
    this.#confirm = gridButton("ok", () => {
      if (!this.#column) return;
      const { ci, items } = this.#column;
      this.popup.hide();
      const values = this.#checked.size < items.size ? [...this.#checked] : undefined;
      report({ type: "filter", choice: { ci, order: this.#sort, values } });
    });
    const cancel = gridButton("cancel", () => this.popup.hide());
    const buttons = h("div", "buttons", {}, cancel, this.#confirm);
    this.#search.addEventListener("input", () => this.#findValues());
    this.#search.addEventListener("keydown", (event) => {
      if (event.key === "Enter" && !isComposing(event)) this.#confirm.click();
    });
    this.#list.ariaLabel = t("toolbar.autofilter");
    this.#list.addEventListener("scroll", () => this.#draw());
    this.#list.addEventListener("keydown", (event) => this.#onKey(event));
    this.popup.el.append(
      ...this.#orders.map(([, entry]) => entry),
      divider(),
      this.#search,
      this.#all,
      this.#list,
      buttons,
    );
  }

  /** Opens with its upper left corner at a point of the window. */
  open(column: FilteredColumn, corner: { left: number; top: number }): void {
    const { filter, ci } = column;
    this.#column = column;
    this.#sort = filter.sort?.ci === ci ? filter.sort.order : undefined;
    this.#search.value = "";
    this.#list.style.maxHeight = `${ROWS_IN_VIEW * ROW_HEIGHT}px`;
    this.#findValues();
    this.popup.show(() => corner);
    this.#list.scrollTop = 0;
    this.#search.focus({ preventScroll: true });
  }

  #findValues(): void {
    if (!this.#column) return;
    const { filter, ci, items, labelOf } = this.#column;
    const typed = this.#search.value.trim().toLowerCase();
    const holdsTyped = (value: string) => labelOf(value).toLowerCase().includes(typed);
    const values = [...items.keys()];
    this.#values = inListOrder(typed ? values.filter(holdsTyped) : values);
    const kept = typed ? undefined : filter.getFilter(ci)?.value.filter((value) => items.has(value));
    this.#checked = new Set(kept ?? this.#values);
    this.#confirm.disabled = typed !== "" && this.#values.length === 0;
    this.#current = 0;
    place(this.#rows, { height: Math.min(this.#values.length * ROW_HEIGHT, LONGEST_LIST) });
    this.#list.hidden = this.#values.length === 0;
    this.#list.scrollTop = 0;
    this.#draw();
  }

  /** How many pixels of the list one scrolled pixel stands for: more than 1 only in a list beyond `LONGEST_LIST`. */
  get #scale(): number {
    const inView = ROWS_IN_VIEW * ROW_HEIGHT;
    return Math.max(1, (this.#values.length * ROW_HEIGHT - inView) / (LONGEST_LIST - inView));
  }

  #draw(): void {
    for (const [order, entry] of this.#orders) entry.ariaPressed = String(order === this.#sort);
    this.#count.textContent = `${this.#checked.size} / ${this.#values.length}`;
    this.#all.ariaChecked = String(this.#checked.size === this.#values.length);
    const { scrollTop } = this.#list;
    const offset = scrollTop * this.#scale;
    const first = Math.floor(offset / ROW_HEIGHT);
    this.#list.removeAttribute("aria-activedescendant");
    const rows = this.#values.slice(first, first + ROWS_IN_VIEW + 1).map((value, step) => {
      const row = this.#row(value, first + step);
      place(row, { top: scrollTop + (first + step) * ROW_HEIGHT - offset, height: ROW_HEIGHT });
      return row;
    });
    this.#rows.replaceChildren(...rows);
  }

  #row(value: string, index: number): HTMLElement {
    const row = h(
      "div",
      "entry",
      { role: "option", id: uniqueId(), "aria-selected": String(this.#checked.has(value)) },
      checkMark(),
      h("span", "entry-title", {}, this.#column?.labelOf(value).slice(0, 200) || t("filter.empty")),
      h("span", "entry-label", {}, `(${this.#column?.items.get(value)?.length})`),
    );
    mark(row, "current", index === this.#current);
    if (index === this.#current) this.#list.setAttribute("aria-activedescendant", row.id);
    row.addEventListener("click", () => this.#toggle(index));
    return row;
  }

  #toggle(index: number): void {
    const value = this.#values[index];
    if (value !== undefined && !this.#checked.delete(value)) this.#checked.add(value);
    this.#current = index;
    this.#draw();
  }

  #toggleAll(): void {
    this.#checked = new Set(this.#checked.size === this.#values.length ? [] : this.#values);
    this.#draw();
  }

  #onKey(event: KeyboardEvent): void {
    const step = { ArrowDown: 1, ArrowUp: -1, " ": 0 }[event.key];
    if (step === undefined) return;
    event.preventDefault();
    if (step === 0) this.#toggle(this.#current);
    this.#current = Math.max(0, Math.min(this.#current + step, this.#values.length - 1));
    this.#list.scrollTop = ((this.#current - ROWS_IN_VIEW / 2) * ROW_HEIGHT) / this.#scale;
    this.#draw();
  }
}
