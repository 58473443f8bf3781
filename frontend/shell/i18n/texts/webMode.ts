import { defineTexts } from "../language.ts";

export const webModeTexts = defineTexts(
  {
    notLetIn: "此标签页未连接到 TavoAgent",
    notLetInHint: "入口链接只能使用一次。请回到最初打开的标签页，或重新启动 TavoAgent。",
  },
  {
    notLetIn: "This tab is not connected to TavoAgent",
    notLetInHint: "Its link works only once. Go back to the tab that opened first, or start TavoAgent again.",
  },
);
