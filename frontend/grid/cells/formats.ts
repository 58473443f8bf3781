import type { FormatKey } from "../sheetRecord.ts";
import type { TextKey } from "../texts/locale.ts";

interface Format {
  title: TextKey;
  /** A sample of the format, which the menu shows beside its name. */
  label?: string;
  render?: (text: string) => string;
}

function twoDecimals(useGrouping: boolean, symbol = "") {
  const digits = new Intl.NumberFormat("en-US", {
    useGrouping,
    minimumFractionDigits: 2,
    maximumFractionDigits: 2,
  });
  // `format` gets the text and not a number: as a number, 12345678901234567.89 would lose its last digits.
  return (text: string) =>
    symbol + (/^-?(\d+\.?\d*|\.\d+)$/.test(text) ? digits.format(text as `${number}`) : text);
}

function percent(text: string): string {
  return Number.isFinite(Number(text)) ? `${Math.round(Number(text) * 10000) / 100}%` : text;
}

export const formatsByKey: Record<FormatKey, Format> = {
  normal: { title: "format.normal" },
  text: { title: "format.text" },
  number: { title: "format.number", label: "1,000.12", render: twoDecimals(true) },
  number_plain: { title: "format.numberPlain", label: "1000.12", render: twoDecimals(false) },
  percent: { title: "format.percent", label: "10.12%", render: percent },
  rmb: { title: "format.rmb", label: "￥10.00", render: twoDecimals(true, "￥") },
  usd: { title: "format.usd", label: "$10.00", render: twoDecimals(true, "$") },
  eur: { title: "format.eur", label: "€10.00", render: twoDecimals(true, "€") },
  date: { title: "format.date", label: "26/09/2008" },
  time: { title: "format.time", label: "15:59:00" },
  datetime: { title: "format.datetime", label: "26/09/2008 15:59:00" },
  duration: { title: "format.duration", label: "24:01:00" },
};

/** An empty text stays empty: it must not show as "$" or "0%". */
export function formatText(text: string, format: FormatKey): string {
  const render = formatsByKey[format]?.render;
  return render && text.trim() !== "" ? render(text) : text;
}
