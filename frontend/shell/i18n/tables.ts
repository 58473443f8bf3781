import type { Translated } from "./Translated.ts";
import { appShellEnUS, appShellZhCN } from "./texts/appShell.ts";
import { authEnUS, authZhCN } from "./texts/auth.ts";
import { chatEnUS, chatZhCN } from "./texts/chat.ts";
import { chatExtrasEnUS, chatExtrasZhCN } from "./texts/chatExtras.ts";
import { commonEnUS, commonZhCN } from "./texts/common.ts";
import { errorBoundaryEnUS, errorBoundaryZhCN } from "./texts/errorBoundary.ts";
import { folderEnUS, folderZhCN } from "./texts/folder.ts";
import { projectEnUS, projectZhCN } from "./texts/project.ts";
import { runtimeEnUS, runtimeZhCN } from "./texts/runtime.ts";
import { settingsEnUS, settingsZhCN } from "./texts/settings.ts";
import { settingsExtrasEnUS, settingsExtrasZhCN } from "./texts/settingsExtras.ts";
import { shellExtrasEnUS, shellExtrasZhCN } from "./texts/shellExtras.ts";
import { sidebarEnUS, sidebarZhCN } from "./texts/sidebar.ts";
import { toolboxEnUS, toolboxZhCN } from "./texts/toolbox.ts";

/** One namespace a line, in both languages; each namespace has a file of its own in `texts/`. */
export const zhCN = {
  appShell: appShellZhCN,
  auth: authZhCN,
  common: commonZhCN,
  toolbox: toolboxZhCN,
  sidebar: sidebarZhCN,
  chat: chatZhCN,
  chatExtras: chatExtrasZhCN,
  errorBoundary: errorBoundaryZhCN,
  folder: folderZhCN,
  project: projectZhCN,
  runtime: runtimeZhCN,
  settings: settingsZhCN,
  settingsExtras: settingsExtrasZhCN,
  shellExtras: shellExtrasZhCN,
};

export type TextTable = Translated<typeof zhCN>;

export const enUS: TextTable = {
  appShell: appShellEnUS,
  auth: authEnUS,
  common: commonEnUS,
  toolbox: toolboxEnUS,
  sidebar: sidebarEnUS,
  chat: chatEnUS,
  chatExtras: chatExtrasEnUS,
  errorBoundary: errorBoundaryEnUS,
  folder: folderEnUS,
  project: projectEnUS,
  runtime: runtimeEnUS,
  settings: settingsEnUS,
  settingsExtras: settingsExtrasEnUS,
  shellExtras: shellExtrasEnUS,
};
