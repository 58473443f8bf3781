import { AutoFillRules } from "@univerjs/preset-sheets-core";

const DAY_MS = 86_400_000;

/**
 * Makes cells that are filled by dragging go on as in Excel. By itself the editor goes on from 1 May and 1 June with 2
 * July, and from 5 % with 105 %.
 */
export function fillAsExcel(): void {
  const { numberRule, dateRule } = AutoFillRules;
  const { SERIES: fill = () => [] } = numberRule.applyFunctions ?? {};
  numberRule.applyFunctions = {
    SERIES(cells, ...where) {
      const [first, ...others] = cells.data;
      // A single price or rate is repeated, since it is meant for all rows. A single whole number may be a position,
      // and is counted on.
      const isRepeated = others.length === 0 && !Number.isInteger(Number(first?.v));
      return fill(isRepeated ? { ...cells, data: [first, first] } : cells, ...where);
    },
  };
  dateRule.applyFunctions = {
    SERIES(cells, ...where) {
      const dates = cells.data.map((cell) => new Date((Number(cell?.v) - 25_569) * DAY_MS));
      const months = dates.map((date) => date.getUTCFullYear() * 12 + date.getUTCMonth());
      const areLast = dates.every((date) => new Date(date.getTime() + DAY_MS).getUTCDate() === 1);
      const [day = 1, ...others] = new Set(dates.map((date) => (areLast ? 31 : date.getUTCDate())));
      if (others.length > 0 || months[0] === months.at(-1)) return fill(cells, ...where);
      const data = cells.data.map((cell, at) => ({ ...cell, v: months[at] }));
      return fill({ ...cells, data }, ...where).map((cell) => {
        const month = Number(cell?.v) - 1970 * 12;
        const date = Math.min(Date.UTC(1970, month, day), Date.UTC(1970, month + 1, 0));
        return { ...cell, v: date / DAY_MS + 25_569 + (Number(cells.data[0]?.v) % 1) };
      });
    },
  };
}
