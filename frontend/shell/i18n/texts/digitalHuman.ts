import { defineTexts } from "../language.ts";

export const digitalHumanTexts = defineTexts(
  {
    notConfigured: "这个产品还没有配置数字人，请退出后先填写连接信息",
    kitFailed: "数字人组件加载失败，请退出后重新进入",
    fullscreenRefused: "无法进入全屏",
    fullscreenRefusedHint: "请再次点击「进入全屏」",
  },
  {
    notConfigured: "This product has no digital human yet. Exit and fill in the connection first.",
    kitFailed: "The digital human could not be loaded. Exit and enter again.",
    fullscreenRefused: "Cannot enter fullscreen",
    fullscreenRefusedHint: "Click “Enter full screen” again",
  },
);
