import ai21 from "@lobehub/icons-static-svg/icons/ai21.svg";
import baichuan from "@lobehub/icons-static-svg/icons/baichuan-color.svg";
import bedrock from "@lobehub/icons-static-svg/icons/bedrock-color.svg";
import claude from "@lobehub/icons-static-svg/icons/claude-color.svg";
import cohere from "@lobehub/icons-static-svg/icons/cohere-color.svg";
import deepseek from "@lobehub/icons-static-svg/icons/deepseek-color.svg";
import doubao from "@lobehub/icons-static-svg/icons/doubao-color.svg";
import gemini from "@lobehub/icons-static-svg/icons/gemini-color.svg";
import gemma from "@lobehub/icons-static-svg/icons/gemma-color.svg";
import grok from "@lobehub/icons-static-svg/icons/grok.svg";
import hunyuan from "@lobehub/icons-static-svg/icons/hunyuan-color.svg";
import internlm from "@lobehub/icons-static-svg/icons/internlm-color.svg";
import kimi from "@lobehub/icons-static-svg/icons/kimi.svg";
import meta from "@lobehub/icons-static-svg/icons/meta-color.svg";
import microsoft from "@lobehub/icons-static-svg/icons/microsoft-color.svg";
import minimax from "@lobehub/icons-static-svg/icons/minimax-color.svg";
import mistral from "@lobehub/icons-static-svg/icons/mistral-color.svg";
import nova from "@lobehub/icons-static-svg/icons/nova-color.svg";
import nvidia from "@lobehub/icons-static-svg/icons/nvidia-color.svg";
import openai from "@lobehub/icons-static-svg/icons/openai.svg";
import perplexity from "@lobehub/icons-static-svg/icons/perplexity-color.svg";
import qwen from "@lobehub/icons-static-svg/icons/qwen-color.svg";
import sensenova from "@lobehub/icons-static-svg/icons/sensenova-color.svg";
import spark from "@lobehub/icons-static-svg/icons/spark-color.svg";
import stepfun from "@lobehub/icons-static-svg/icons/stepfun-color.svg";
import wenxin from "@lobehub/icons-static-svg/icons/wenxin-color.svg";
import zhipu from "@lobehub/icons-static-svg/icons/zhipu-color.svg";
import type { VendorIcon } from "../../shell/ui/VendorMark.tsx";
import type { ModelBrand } from "./ModelBrandResolver.ts";

export const BRAND_ICONS: Record<ModelBrand, VendorIcon> = {
  deepseek,
  qwen,
  minimax,
  claude,
  gemini,
  grok: { shape: grok },
  mistral,
  meta,
  doubao,
  zhipu,
  cohere,
  perplexity,
  baichuan,
  hunyuan,
  wenxin,
  stepfun,
  spark,
  internlm,
  sensenova,
  microsoft,
  gemma,
  ai21: { shape: ai21 },
  nova,
  bedrock,
  nvidia,
  openai: { shape: openai },
  kimi: { shape: kimi },
};
