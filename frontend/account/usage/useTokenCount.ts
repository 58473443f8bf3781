import { useI18n } from "../../shell/i18n/language.ts";

const compact = (locale: string) =>
  new Intl.NumberFormat(locale, { notation: "compact", maximumFractionDigits: 1 }).format;
const formats = { "zh-CN": compact("zh-CN"), "en-US": compact("en-US") };

/** Writes large counts as the language does: 1.2万, 12K. */
export function useTokenCount(): (count: number) => string {
  return formats[useI18n().locale];
}
