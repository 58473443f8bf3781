import type { Translated } from "./Translated.ts";
import { commonEnUS, commonZhCN } from "./texts/common.ts";
import { runtimeEnUS, runtimeZhCN } from "./texts/runtime.ts";

/** One namespace a line, in both languages; each namespace has a file of its own in `texts/`. */
export const zhCN = {
  common: commonZhCN,
  runtime: runtimeZhCN,
};

export type TextTable = Translated<typeof zhCN>;

export const enUS: TextTable = {
  common: commonEnUS,
  runtime: runtimeEnUS,
};
