import type { CatalogueProvider } from "./catalogueProvider.ts";
import { alibaba } from "./providers/alibaba.ts";
import { anthropic } from "./providers/anthropic.ts";
import { cerebras } from "./providers/cerebras.ts";
import { deepseek } from "./providers/deepseek.ts";
import { fireworks } from "./providers/fireworks.ts";
import { google } from "./providers/google.ts";
import { groq } from "./providers/groq.ts";
import { minimax, minimaxChina } from "./providers/minimax.ts";
import { mistral } from "./providers/mistral.ts";
import { moonshot, moonshotChina } from "./providers/moonshot.ts";
import { openai, openaiCodex } from "./providers/openai.ts";
import { openrouter } from "./providers/openrouter.ts";
import { siliconflow } from "./providers/siliconflow.ts";
import { stepfun } from "./providers/stepfun.ts";
import { together } from "./providers/together.ts";
import { volcengine } from "./providers/volcengine.ts";
import { xai } from "./providers/xai.ts";
import { xiaomi } from "./providers/xiaomi.ts";
import { zhipu } from "./providers/zhipu.ts";

/**
 * Every provider whose models are known beforehand. If several have the same model, the entry of its maker is
 * preferred, and then the earlier one.
 */
export const catalogue: readonly CatalogueProvider[] = [
  openai,
  openaiCodex,
  anthropic,
  google,
  deepseek,
  moonshotChina,
  moonshot,
  xiaomi,
  minimaxChina,
  minimax,
  zhipu,
  alibaba,
  volcengine,
  stepfun,
  xai,
  mistral,
  groq,
  cerebras,
  together,
  fireworks,
  siliconflow,
  openrouter,
];
