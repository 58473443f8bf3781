import { BookOpen } from "lucide-react";
import type { Feature } from "../shell/features/Feature.ts";
import { productEdition } from "../shell/productEdition.ts";
import { KNOWLEDGE_VIEW, knowledgeLinkOpener } from "./knowledgeNavigation.ts";

export const knowledge: Feature = {
  views: [
    {
      mode: KNOWLEDGE_VIEW,
      icon: BookOpen,
      label: () => productEdition.navigation.knowledgeBase,
      load: () => import("./LocalKnowledgeBasePanel.tsx"),
    },
  ],
  linkOpeners: [knowledgeLinkOpener],
};
