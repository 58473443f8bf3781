import type { Translated } from "../Translated.ts";

export const topBarZhCN = {
  topBar: {
    pageTools: "页面工具",
    openWorkbench: "打开工作台",
    languageChinese: "中文",
    languageEnglish: "英文",
  },
} as const;

export const topBarEnUS: Translated<typeof topBarZhCN> = {
  topBar: {
    pageTools: "Page tools",
    openWorkbench: "Open the workbench",
    languageChinese: "Chinese",
    languageEnglish: "English",
  },
};
