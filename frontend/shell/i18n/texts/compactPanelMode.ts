import { defineTexts } from "../language.ts";

export const compactPanelModeTexts = defineTexts(
  { refusedTitle: "无法进入全屏", refusedHint: "请重新连续点击进入简易面板" },
  {
    refusedTitle: "Cannot enter fullscreen",
    refusedHint: "Click repeatedly again to open the compact panel",
  },
);
