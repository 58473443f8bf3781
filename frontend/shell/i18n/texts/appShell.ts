import type { Translated } from "../Translated.ts";

export const appShellZhCN = {
  aiServices: {
    imageGenTitle: "图片生成模型",
    imageGenDesc: "助手画图和改图时使用的模型，与对话模型分开选择。",
    imageGenNoCapability:
      "已启用的服务商里还没有能生成图片的模型。需要画图时，可以添加 OpenAI 或 OpenRouter。",
    getApiKey: "获取 API Key",
    /** How to get an API key, by the provider's id in the catalogue. */
    providerGuides: {
      volcengine: "在火山方舟控制台开通 Coding Plan，再创建 API Key。",
      bailian: "在阿里云百炼控制台开通 Coding Plan，再复制它的专属 API Key。",
      openai: "在 OpenAI 平台创建 API Key。账号需要有可用余额。",
      deepseek: "在 DeepSeek 开放平台创建 API Key。账号需要有可用余额。",
      moonshot: "在 Moonshot 开放平台创建 API Key。",
      zhipu: "在智谱开放平台创建 API Key。GLM-4.7 Flash 可以免费使用。",
      minimax: "在 MiniMax 开放平台创建接口密钥。",
      siliconflow: "在 SiliconFlow 控制台创建 API 密钥。",
      xiaomi: "在小米 MiMo 开放平台创建 API Key。",
      openrouter: "在 OpenRouter 创建 API Key，一个 Key 就能使用多家模型。",
    },
  },
} as const;

export const appShellEnUS: Translated<typeof appShellZhCN> = {
  aiServices: {
    imageGenTitle: "Image generation model",
    imageGenDesc: "What the assistant draws and edits pictures with, apart from the chat model.",
    imageGenNoCapability:
      "No enabled provider has a model that can generate images. OpenAI and OpenRouter, for example, have some.",
    getApiKey: "Get an API key",
    providerGuides: {
      volcengine: "Activate the Coding Plan in the Volcengine Ark console, then create an API key.",
      bailian: "Activate the Coding Plan in the Alibaba Cloud Model Studio console and copy its own API key.",
      openai: "Create an API key on the OpenAI platform. The account needs credit.",
      deepseek: "Create an API key on the DeepSeek platform. The account needs credit.",
      moonshot: "Create an API key on the Moonshot platform.",
      zhipu: "Create an API key on the Zhipu platform. GLM-4.7 Flash is free of charge.",
      minimax: "Create an interface key on the MiniMax platform.",
      siliconflow: "Create an API key in the SiliconFlow console.",
      xiaomi: "Create an API key on the Xiaomi MiMo platform.",
      openrouter: "Create an API key at OpenRouter: one key for the models of many vendors.",
    },
  },
};
