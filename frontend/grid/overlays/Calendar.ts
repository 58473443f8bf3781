/*
 * Draws one month as a grid of day buttons and passes the pressed day to a callback as text. Every
 * draw rebuilds the whole content, and the month on view lives only in the closures of the two
 * turning buttons. Picking a day neither hides nor redraws the calendar; that is up to its owner.
 */
import { button, h, mark } from "../dom/elements.ts";
import { icon } from "../dom/icons.ts";
import { t, textList } from "../texts/locale.ts";

/**
 * A month of 31 days that begins on a Saturday needs 6 + 31 = 37 places, more than five weeks
 * have.
 */
const WEEKS_SHOWN = 6;

const twoDigits = (number: number) => String(number).padStart(2, "0");
/**
 * Uses the local date parts, because `toISOString` converts to UTC and could give a neighbouring
 * day.
 */
const dateText = (date: Date) =>
  `${date.getFullYear()}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`;

/** A calendar beside the in-cell editor, for cells whose validation demands a date. */
export class Calendar {
  readonly el = h("div", "calendar", { hidden: "" });
  readonly #pick: (text: string) => void;

  /** `pick` gets the chosen date in the form "2008-09-26". */
  constructor(pick: (text: string) => void) {
    this.#pick = pick;
  }

  show(chosen: Date | undefined): void {
    this.el.hidden = false;
    this.#draw(chosen ?? new Date(), chosen);
  }

  hide(): void {
    this.el.hidden = true;
  }

  #draw(shown: Date, chosen: Date | undefined): void {
    const [year, month] = [shown.getFullYear(), shown.getMonth()];
    const turn = (glyph: "previous" | "next", step: number) => {
      // `Date` carries month -1 or 12 over into the neighbouring year.
      const onClick = () => this.#draw(new Date(year, month + step, 1), chosen);
      return button("tool", { "aria-label": t(`label.${glyph}Month`) }, onClick, icon(glyph));
    };
    const months = textList("calendar.months");
    const title = h("span", "calendar-title", {}, `${months[month]} ${year}`);
    const weekdays = textList("calendar.weeks").map((name) => h("span", "calendar-weekday", {}, name));
    // Zero or negative unless the month begins on a Sunday. August 2008 began on a Friday: 1 - 5 =
    // -4, which `Date` resolves to 27 July.
    const firstSunday = 1 - new Date(year, month, 1).getDay();
    const days = Array.from({ length: WEEKS_SHOWN * 7 }, (_, step) => {
      const date = new Date(year, month, firstSunday + step);
      const text = dateText(date);
      const attributes = {
        "aria-label": `${date.getDate()} ${months[date.getMonth()]} ${date.getFullYear()}`,
        "aria-pressed": String(!!chosen && text === dateText(chosen)),
      };
      const day = button("calendar-day", attributes, () => this.#pick(text), String(date.getDate()));
      mark(day, "other-month", date.getMonth() !== month);
      mark(day, "today", text === dateText(new Date()));
      return day;
    });
    this.el.replaceChildren(
      h("div", "calendar-header", {}, title, turn("previous", -1), turn("next", 1)),
      h("div", "calendar-days", {}, ...weekdays, ...days),
    );
  }
}
