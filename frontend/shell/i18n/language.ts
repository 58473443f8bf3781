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
  // A stored setting may be anything; what is no language of ours counts as the system's.
  return currentLanguageSetting in locales ? (currentLanguageSetting as Locale) : detectSystemLocale();
}

/** The one of our languages that a text is written in, or best answered in; nothing for a text without words. */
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
 * Fills the placeholders "{name}"; one without a value stays as written. "{count:file|files}" gives the word that goes
 * with the count.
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

/** Takes the stored choice when a page starts, before its first view renders. */
export function initLanguage(setting: LanguageSetting): void {
  currentLanguageSetting = setting;
}

/** For views: renders them again when the language changes. */
export function useI18n(): { t: TextTable; format: typeof format; locale: Locale } {
  useSyncExternalStore(subscribe, getSnapshot);
  return { t: getI18n(), format, locale: getLocale() };
}

/** A feature's texts in both languages. They are not in the tables, so that the start does not read them. */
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
