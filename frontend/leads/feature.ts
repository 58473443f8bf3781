import { Building2 } from "lucide-react";
import type { Feature } from "../shell/features/Feature.ts";
import { productEdition } from "../shell/productEdition.ts";

export const leads: Feature = {
  views: [
    {
      mode: "leads",
      icon: Building2,
      label: (t) => t.sidebar.customers,
      isOffered: () => productEdition.navigation.showCustomerManagement,
      load: () => import("./LeadManagementView.tsx"),
    },
  ],
};
