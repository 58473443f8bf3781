import type { Translated } from "../Translated.ts";

export const modelMenuZhCN = {
  models: {
    title: "模型",
    search: "搜索模型或服务商",
    noMatch: "没有匹配的模型",
    noModels: "还没有可用的模型",
    choose: "选择模型",
    default: "默认",
    setDefault: "设为默认",
    manage: "管理模型服务",
    capabilities: {
      thinking: "深度思考",
      vision: "识别图片",
      longContext: "长上下文",
      webSearch: "联网搜索",
      toolUse: "调用工具",
      imageGen: "生成图片",
    },
  },
  modelSetup: {
    enterpriseHint: "续费后即可继续，也可以换用其他模型服务。",
    unreachable: "模型服务暂时连不上",
    unreachableHint: "可以在下方换用其他模型，或稍后再试。",
    manageModelService: "管理模型服务",
  },
} as const;

export const modelMenuEnUS: Translated<typeof modelMenuZhCN> = {
  models: {
    title: "Models",
    search: "Search models or providers",
    noMatch: "No matching model",
    noModels: "No model available yet",
    choose: "Choose a model",
    default: "Default",
    setDefault: "Make default",
    manage: "Manage model services",
    capabilities: {
      thinking: "Deep thinking",
      vision: "Reads images",
      longContext: "Long context",
      webSearch: "Web search",
      toolUse: "Uses tools",
      imageGen: "Generates images",
    },
  },
  modelSetup: {
    enterpriseHint: "Renew it to go on, or switch to another model service.",
    unreachable: "The model service cannot be reached",
    unreachableHint: "Choose another model below, or try again later.",
    manageModelService: "Manage model services",
  },
};
