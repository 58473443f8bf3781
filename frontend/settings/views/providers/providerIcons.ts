import bailian from "@lobehub/icons-static-svg/icons/bailian-color.svg";
import codex from "@lobehub/icons-static-svg/icons/codex-color.svg";
import deepseek from "@lobehub/icons-static-svg/icons/deepseek-color.svg";
import minimax from "@lobehub/icons-static-svg/icons/minimax-color.svg";
import moonshot from "@lobehub/icons-static-svg/icons/moonshot.svg";
import openai from "@lobehub/icons-static-svg/icons/openai.svg";
import openrouter from "@lobehub/icons-static-svg/icons/openrouter-color.svg";
import siliconflow from "@lobehub/icons-static-svg/icons/siliconcloud-color.svg";
import volcengine from "@lobehub/icons-static-svg/icons/volcengine-color.svg";
import xiaomi from "@lobehub/icons-static-svg/icons/xiaomimimo.svg";
import zhipu from "@lobehub/icons-static-svg/icons/zhipu-color.svg";
import type { VendorIcon } from "../../../shell/ui/VendorMark.tsx";
import type { PROVIDER_CONFIGS } from "../../providers/providerCatalog.ts";

export const providerIcons: Record<keyof typeof PROVIDER_CONFIGS, VendorIcon> = {
  volcengine,
  bailian,
  openai: { shape: openai },
  "openai-codex": codex,
  deepseek,
  moonshot: { shape: moonshot },
  zhipu,
  minimax,
  siliconflow,
  xiaomi: { shape: xiaomi },
  openrouter,
};
