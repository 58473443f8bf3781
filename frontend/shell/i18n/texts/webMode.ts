import { defineTexts } from "../language.ts";

export const webModeTexts = defineTexts(
  {
    notLetIn: "此标签页未连接到 TavoAgent",
    notLetInHint:
      "每个入口链接只能使用一次，且只有最后一个链接打开的标签页保持连接。重新启动 TavoAgent 可获得新的链接。",
    otherTab: "TavoAgent 已在另一个标签页中打开",
    otherTabHint: "此标签页暂不工作。关闭另一个标签页后，这里会自动继续。",
  },
  {
    notLetIn: "This tab is not connected to TavoAgent",
    notLetInHint:
      "Each link works once, and only the tab of the last one is connected. Start TavoAgent again for another link.",
    otherTab: "TavoAgent is open in another tab",
    otherTabHint: "This one does nothing meanwhile. Close the other tab, and you can go on here.",
  },
);
