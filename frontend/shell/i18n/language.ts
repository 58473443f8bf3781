import { useSyncExternalStore } from "react";
import { Signal } from "../../../shared/Signal.ts";
import type { Translated } from "./Translated.ts";
import { enUS, type TextTable, zhCN } from "./tables.ts";

export type LanguageSetting = "system" | "zh-CN" | "en-US";
export type Locale = "zh-CN" | "en-US";

const locales: Record<Locale, TextTable> = { "zh-CN": zhCN, "en-US": enUS };
const changed = new Signal();
let currentLanguageSetting: LanguageSetting = "system";

function detectSystemLocale(): Locale {
  return (navigator.language || "en").startsWith("zh") ? "zh-CN" : "en-US";
}

export function getLocale(): Locale {
  // The stored setting may hold any value. Unless it is one of our languages, the system's language is used.
  return currentLanguageSetting in locales ? (currentLanguageSetting as Locale) : detectSystemLocale();
}

/** The language of a text: Chinese, or English for all others. Undefined for a text without letters. */
export function languageOf(text: string): Locale | undefined {
  if (/\p{Script=Han}/u.test(text) && !/[\p{Script=Hiragana}\p{Script=Katakana}]/u.test(text)) return "zh-CN";
  return /\p{L}/u.test(text) ? "en-US" : undefined;
}

/** The texts of the current language. Call it at each use and keep no copy. */
export function getI18n(): TextTable {
  return locales[getLocale()];
}

const WITH_PLACEHOLDERS = /\{(\w+)(?::([^{}|]+)\|([^{}|]+))?\}/g;

type Values = Record<string, string | number | boolean | null | undefined>;

/**
 * Replaces placeholders such as "{name}"; one without a value stays as it is. "{count:file|files}" gives the singular
 * or the plural, depending on `count`.
 */
export function format(template: string, values: Values): string {
  if (typeof template !== "string") return "";
  return template.replace(WITH_PLACEHOLDERS, (placeholder, name: string, one?: string, several?: string) => {
    const value = Object.hasOwn(values, name) ? values[name] : undefined;
    if (value === undefined || value === null) return placeholder;
    return (value === 1 ? one : several) ?? String(value);
  });
}

function subscribe(callback: () => void): () => void {
  return changed.on(callback);
}

function getSnapshot(): LanguageSetting {
  return currentLanguageSetting;
}

export function setLanguage(setting: LanguageSetting): void {
  if (setting === currentLanguageSetting) return;
  currentLanguageSetting = setting;
  changed.emit();
}

/** Sets the stored language when a page starts. No listener is told, since nothing has been drawn yet. */
export function initLanguage(setting: LanguageSetting): void {
  currentLanguageSetting = setting;
}

/** The texts for a component. It renders again when the language changes. */
export function useI18n(): { t: TextTable; format: typeof format; locale: Locale } {
  useSyncExternalStore(subscribe, getSnapshot);
  return { t: getI18n(), format, locale: getLocale() };
}

/** The texts of one feature in both languages. They are not in the large tables, which the start has to load. */
export type FeatureTexts<Table> = Record<Locale, Translated<Table>>;

export function defineTexts<Table>(chinese: Table, english: NoInfer<Translated<Table>>): FeatureTexts<Table> {
  return { "zh-CN": chinese as Translated<Table>, "en-US": english };
}

export function getTexts<Table>(texts: FeatureTexts<Table>): Translated<Table> {
  return texts[getLocale()];
}

export function useTexts<Table>(texts: FeatureTexts<Table>): Translated<Table> {
  return texts[useI18n().locale];
}
