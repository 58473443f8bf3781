/*
 * Offers the cloud knowledge view to the shell only while an address for the account service is
 * known, and imports its panel on demand.
 */
import { LibraryBig } from "lucide-react";
import type { Feature } from "../shell/features/Feature.ts";
import { serviceAddress } from "../shell/services.ts";

export const cloudKnowledge: Feature = {
  views: [
    {
      mode: "cloudKnowledgeBase",
      icon: LibraryBig,
      label: (t) => t.sidebar.cloudKnowledge,
      isOffered: () => serviceAddress("account") !== undefined,
      load: () => import("./KnowledgeBasePanel.tsx"),
    },
  ],
};
