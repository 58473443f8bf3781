import { useEffect, useState } from "react";
import { useShallow } from "zustand/react/shallow";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import {
  getConversationActiveModelAndProvider,
  hasUsableActiveModel,
} from "../../settings/providers/providerSelection.ts";
import { useSettingsStore } from "../../settings/settingsStore.ts";

/** The model that the conversation, or with null a new one, would run on. */
export function useConversationModel(conversationId: string | null) {
  const selection = useChatStore(({ conversationIndex }) =>
    conversationId ? conversationIndex.get(conversationId)?.activeModel : undefined,
  );
  return useSettingsStore(
    useShallow((settings) => {
      const chosen = getConversationActiveModelAndProvider(settings, selection);
      return {
        provider: chosen?.provider,
        model: chosen?.provider.models.find(({ id }) => id === chosen.modelId),
        isUsable: hasUsableActiveModel(settings, selection),
      };
    }),
  );
}

/** False while the provider's key may still be on its way from the secret store. */
export function useKeyIsKnown(providerId: string | undefined): boolean {
  const [known, setKnown] = useState<string>();
  useEffect(() => {
    if (!providerId) return;
    let isCurrent = true;
    void useSettingsStore
      .getState()
      .hydrateProviderSecret(providerId)
      .then(() => isCurrent && setKnown(providerId));
    return () => {
      isCurrent = false;
    };
  }, [providerId]);
  return known === providerId;
}

/** Whether a message could be sent now. Waits for a key that has not been read yet. */
export async function hasUsableModel(conversationId: string | null): Promise<boolean> {
  const { conversationIndex } = useChatStore.getState();
  const selection = conversationId ? conversationIndex.get(conversationId)?.activeModel : undefined;
  const isUsable = () => hasUsableActiveModel(useSettingsStore.getState(), selection);
  if (isUsable()) return true;
  const { hydrateProviderSecret } = useSettingsStore.getState();
  const chosen = getConversationActiveModelAndProvider(useSettingsStore.getState(), selection);
  if (chosen) await hydrateProviderSecret(chosen.provider.id);
  return isUsable();
}
