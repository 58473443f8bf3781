import { Mail } from "lucide-react";
import type { Feature } from "../shell/features/Feature.ts";
import { productEdition } from "../shell/productEdition.ts";

export const mail: Feature = {
  views: [
    {
      mode: "mail",
      icon: Mail,
      label: () => productEdition.navigation.communication,
      load: () => import("./MailPage.tsx"),
    },
  ],
  cards: {
    "email-account-setup": () => import("./EmailAccountSetupCard.tsx"),
    "sent-mail": () => import("./SentMailCard.tsx"),
  },
};
