/*
 * Offers a list of values for a text field and hands the picked one to a callback. Each showing
 * rebuilds the rows, and the highlight is an index into them that the arrow keys move. Enter and
 * Tab click a row, so keyboard and mouse end in the same listener. The field learns of the
 * highlighted row through its ARIA attributes.
 */
import { h, uniqueId } from "../dom/elements.ts";
import { t } from "../texts/locale.ts";

export interface Suggestion {
  value: string;
  label?: string;
}

/** The list beside the in-cell editor: functions, or the values that a validation allows. */
export class Suggestions {
  readonly el = h("div", "suggestions", {
    role: "listbox",
    id: uniqueId(),
    "aria-label": t("label.suggestions"),
    hidden: "",
  });
  readonly #field: HTMLElement;
  readonly #pick: (value: string) => void;
  #rows: [value: string, row: HTMLElement][] = [];
  /**
   * At -1 no row is highlighted; Enter and Tab then take the first row.
   */
  #highlighted = -1;

  constructor(field: HTMLElement, pick: (value: string) => void) {
    this.#field = field;
    this.#pick = pick;
    field.setAttribute("aria-controls", this.el.id);
  }

  /** Shows the groups that are not empty, with dividers between them. */
  show(groups: Suggestion[][], highlighted?: string): void {
    this.#rows = [];
    const filled = groups.filter((group) => group.length > 0);
    const elements = filled.map((group) => group.map((suggestion) => this.#row(suggestion)));
    const divider = () => h("div", "divider", { role: "presentation" });
    this.el.replaceChildren(...elements.flatMap((rows, place) => (place > 0 ? [divider(), ...rows] : rows)));
    this.el.hidden = filled.length === 0;
    // Runs after the list is unhidden, because a row has no offset to scroll to while its list is
    // not displayed.
    this.#highlight(this.#rows.findIndex(([value]) => value === highlighted));
  }

  hide(): void {
    this.show([]);
  }

  /** Returns whether the list of suggestions has used the key. */
  handleKey(key: string): boolean {
    const count = this.#rows.length;
    if (count === 0) return false;
    // Both arrows wrap around. With 3 rows, down goes from 2 to 0, and up goes from 0, or from no
    // highlight, to 2.
    if (key === "ArrowDown") this.#highlight((this.#highlighted + 1) % count);
    else if (key === "ArrowUp") this.#highlight((Math.max(this.#highlighted, 0) + count - 1) % count);
    else if (key === "Enter" || key === "Tab") this.#rows[Math.max(this.#highlighted, 0)]?.[1].click();
    else return false;
    return true;
  }

  #row({ value, label = "" }: Suggestion): HTMLElement {
    const texts = [h("span", "entry-title", {}, value), h("span", "entry-label", {}, label)];
    const row = h("div", "entry", { role: "option", id: uniqueId() }, ...texts);
    row.addEventListener("click", () => {
      // Hiding comes first, so that a list which the callback may show is not closed again.
      this.hide();
      this.#pick(value);
    });
    this.#rows.push([value, row]);
    return row;
  }

  #highlight(index: number): void {
    this.#highlighted = index;
    this.#rows.forEach(([, row], place) => {
      row.ariaSelected = String(place === index);
    });
    const row = this.#rows[index]?.[1];
    if (!row) {
      this.#field.removeAttribute("aria-activedescendant");
      return;
    }
    this.#field.setAttribute("aria-activedescendant", row.id);
    this.el.scrollTop = row.offsetTop - this.el.clientHeight / 2;
  }
}
