import type { Translated } from "./Translated.ts";
import { commonEnUS, commonZhCN } from "./texts/common.ts";
import { runtimeEnUS, runtimeZhCN } from "./texts/runtime.ts";
import { shellExtrasEnUS, shellExtrasZhCN } from "./texts/shellExtras.ts";

/** One namespace a line, in both languages; each namespace has a file of its own in `texts/`. */
export const zhCN = {
  common: commonZhCN,
  runtime: runtimeZhCN,
  shellExtras: shellExtrasZhCN,
};

export type TextTable = Translated<typeof zhCN>;

export const enUS: TextTable = {
  common: commonEnUS,
  runtime: runtimeEnUS,
  shellExtras: shellExtrasEnUS,
};
