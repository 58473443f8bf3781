import { defineTexts } from "../language.ts";

export const webModeTexts = defineTexts(
  {
    notLetIn: "此标签页未连接到 TavoAgent",
    notLetInHint: "入口链接只能使用一次。请回到最初打开的标签页，或重新启动 TavoAgent。",
    otherTab: "TavoAgent 已在另一个标签页中打开",
    otherTabHint: "此标签页暂不工作。关闭另一个标签页后，这里会自动继续。",
  },
  {
    notLetIn: "This tab is not connected to TavoAgent",
    notLetInHint: "Its link works only once. Go back to the tab that opened first, or start TavoAgent again.",
    otherTab: "TavoAgent is open in another tab",
    otherTabHint: "This one does nothing meanwhile. Close the other tab, and you can go on here.",
  },
);
