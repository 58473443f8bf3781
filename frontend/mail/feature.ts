import { Mail } from "lucide-react";
import { UNSTOPPED_MAIL_EVENT, type UnstoppedMail } from "../../shared/mail.ts";
import { realtimeClient } from "../shell/api/RealtimeClient.ts";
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
  start: () =>
    realtimeClient.on<UnstoppedMail>(UNSTOPPED_MAIL_EVENT, async (mail) =>
      (await import("./showUnstoppedMail.ts")).showUnstoppedMail(mail),
    ),
};
