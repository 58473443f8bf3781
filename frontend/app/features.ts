import { account } from "../account/feature.ts";
import { automation } from "../automation/feature.ts";
import { browser } from "../browser/feature.ts";
import { cloudKnowledge } from "../cloud-knowledge/feature.ts";
import { digitalHuman } from "../digital-human/feature.ts";
import { guide } from "../guide/feature.ts";
import { im } from "../im/feature.ts";
import { knowledge } from "../knowledge/feature.ts";
import { leads } from "../leads/feature.ts";
import { mail } from "../mail/feature.ts";
import { notices } from "../notices/feature.ts";
import { runtimes } from "../runtimes/feature.ts";
import type { Feature } from "../shell/features/Feature.ts";
import { toolbox } from "../toolbox/feature.ts";
import { update } from "../update/feature.ts";
import { voice } from "../voice/feature.ts";
import { workbench } from "../workbench/feature.ts";

/** One line for each feature. Their entries stand in the sidebar in this order. */
export const features: Record<string, Feature> = {
  toolbox,
  leads,
  mail,
  knowledge,
  cloudKnowledge,
  automation,
  im,
  digitalHuman,
  account,
  browser,
  workbench,
  voice,
  notices,
  update,
  runtimes,
  guide,
};
