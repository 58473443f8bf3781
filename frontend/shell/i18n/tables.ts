import type { Translated } from "./Translated.ts";
import { chatEnUS, chatZhCN } from "./texts/chat.ts";
import { commonEnUS, commonZhCN } from "./texts/common.ts";
import { runtimeEnUS, runtimeZhCN } from "./texts/runtime.ts";
import { shellExtrasEnUS, shellExtrasZhCN } from "./texts/shellExtras.ts";
import { sidebarEnUS, sidebarZhCN } from "./texts/sidebar.ts";
import { toolboxEnUS, toolboxZhCN } from "./texts/toolbox.ts";

/** One namespace a line, in both languages; each namespace has a file of its own in `texts/`. */
export const zhCN = {
  common: commonZhCN,
  toolbox: toolboxZhCN,
  sidebar: sidebarZhCN,
  chat: chatZhCN,
  runtime: runtimeZhCN,
  shellExtras: shellExtrasZhCN,
};

export type TextTable = Translated<typeof zhCN>;

export const enUS: TextTable = {
  common: commonEnUS,
  toolbox: toolboxEnUS,
  sidebar: sidebarEnUS,
  chat: chatEnUS,
  runtime: runtimeEnUS,
  shellExtras: shellExtrasEnUS,
};
