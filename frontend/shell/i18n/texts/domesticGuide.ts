import type { Translated } from "../Translated.ts";

export const domesticGuideZhCN = {
  guide: {
    title: "先连接一个 AI 模型",
    subtitle:
      "连接后，TavoAgent 才能理解任务、处理资料、调用技能并生成结果。你可以使用企业提供的模型服务，或配置自己的 API Key。",
    step3Desc: "保存后即可使用会话、技能和自动化能力",
    configureNow: "立即配置 AI 模型",
  },
} as const;

export const domesticGuideEnUS: Translated<typeof domesticGuideZhCN> = {
  guide: {
    title: "Connect an AI model first",
    subtitle:
      "TavoAgent needs a model connection to understand tasks, process materials, use skills, and produce results. Use the model service provided by your company, or configure your own API key.",
    step3Desc: "Once saved, conversations, skills, and automation are ready to use",
    configureNow: "Configure an AI model now",
  },
};
