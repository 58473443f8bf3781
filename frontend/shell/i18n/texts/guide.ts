import { defineTexts } from "../language.ts";

export const guideTexts = defineTexts(
  {
    title: "欢迎使用 TavoAgent",
    subtitle: "先连接一个 AI 模型，它就能帮你找客户、写开发信、做报价单。",
    step1Title: "选择模型服务",
    step1Desc: "在设置的「模型服务」里选择一家服务商",
    step2Title: "填入 API Key",
    step2Desc: "在服务商的网站上创建，保存在这台电脑上",
    step3Title: "开始第一个任务",
    step3Desc: "像交代同事一样，说出你要办的事",
    step1Link: "去连接 AI 模型",
    tutorial: "如何获取 API Key？",
  },
  {
    title: "Welcome to TavoAgent",
    subtitle:
      "Connect an AI model, and it can find customers, write outreach and prepare quotations for you.",
    step1Title: "Choose a model service",
    step1Desc: "Pick a provider in the settings, under Model services",
    step2Title: "Enter your API key",
    step2Desc: "Create it on the provider's site; it is kept on this computer",
    step3Title: "Start your first task",
    step3Desc: "Say what you need, as you would to a colleague",
    step1Link: "Connect an AI model",
    tutorial: "How do I get an API key?",
  },
);
