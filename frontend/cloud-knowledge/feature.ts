import { LibraryBig } from "lucide-react";
import { hasAccountService } from "../account/accountClient.ts";
import type { Feature } from "../shell/features/Feature.ts";

export const cloudKnowledge: Feature = {
  views: [
    {
      mode: "cloudKnowledgeBase",
      icon: LibraryBig,
      label: (t) => t.sidebar.cloudKnowledge,
      isOffered: hasAccountService,
      load: () => import("./KnowledgeBasePanel.tsx"),
    },
  ],
};
