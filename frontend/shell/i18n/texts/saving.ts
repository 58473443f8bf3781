import type { Translated } from "../Translated.ts";

export const savingZhCN = {
  share: {
    htmlExportFilter: "HTML 对话导出",
  },
  schedule: {
    saving: "保存中…",
  },
} as const;

export const savingEnUS: Translated<typeof savingZhCN> = {
  share: {
    htmlExportFilter: "HTML conversation export",
  },
  schedule: {
    saving: "Saving…",
  },
};
