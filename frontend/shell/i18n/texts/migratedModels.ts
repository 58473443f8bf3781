import type { Translated } from "../Translated.ts";

export const migratedModelsZhCN = {
  stores: {
    modelGlm47FlashFree: "GLM-4.7 Flash (免费)",
    migratedCustomProvider: "自定义 API (迁移)",
    migratedLocalProvider: "本地模型 (迁移)",
  },
} as const;

export const migratedModelsEnUS: Translated<typeof migratedModelsZhCN> = {
  stores: {
    modelGlm47FlashFree: "GLM-4.7 Flash (Free)",
    migratedCustomProvider: "Custom API (migrated)",
    migratedLocalProvider: "Local model (migrated)",
  },
};
