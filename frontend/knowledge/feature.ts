/*
 * Plugs the knowledge page, two settings tabs and a link opener into the shell as one `Feature`
 * value. The components sit behind dynamic imports, so a module is fetched only once its `load` is
 * called.
 */
import { BookOpen, Brain, Heart } from "lucide-react";
import type { Feature } from "../shell/features/Feature.ts";
import { productEdition } from "../shell/productEdition.ts";
import { KNOWLEDGE_VIEW, knowledgeLinkOpener } from "./knowledgeNavigation.ts";

export const knowledge: Feature = {
  views: [
    {
      mode: KNOWLEDGE_VIEW,
      icon: BookOpen,
      // A function, so the text is read at each call and not when this module loads.
      label: () => productEdition.navigation.knowledgeBase,
      load: () => import("./LocalKnowledgeBasePanel.tsx"),
    },
  ],
  settingsTabs: [
    {
      id: "personal-memory",
      rank: 40,
      icon: Brain,
      label: (t) => t.sidebar.personalMemoryTitle,
      load: () => import("./memory/PersonalMemorySection.tsx"),
    },
    {
      id: "soul",
      rank: 50,
      icon: Heart,
      label: (t) => t.sidebar.soulTitle,
      load: () => import("./memory/SoulSection.tsx"),
    },
  ],
  linkOpeners: [knowledgeLinkOpener],
};
