import { HOSTED_PROVIDER_ID } from "../../shared/providers.ts";
import { useChatStore } from "../conversations/chat/chatStore.ts";
import { conversationIndexComplete } from "../conversations/index/conversationIndex.ts";
import { useSettingsStore } from "../settings/settingsStore.ts";
import { splashGone } from "../shell/boot/splash.ts";
import type { Feature } from "../shell/features/Feature.ts";
import { wasGuideSeen } from "./guideSeen.ts";

async function isNewUser(): Promise<boolean> {
  // The program may come with hosted models, which need no set-up. They are enabled once their key is loaded.
  const hostedModels = useSettingsStore.getState().hydrateProviderSecret(HOSTED_PROVIDER_ID);
  await Promise.all([splashGone, conversationIndexComplete(), hostedModels]);
  return (
    !wasGuideSeen() &&
    !useSettingsStore.getState().providers.some(({ enabled }) => enabled) &&
    useChatStore.getState().conversationIndex.size === 0
  );
}

export const guide: Feature = {
  dialogs: [async () => ((await isNewUser()) ? import("./FirstRunGuide.tsx") : { default: () => null })],
};
