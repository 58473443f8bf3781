import type { ActiveModelSelection } from "../../../shared/providers.ts";
import { useSettingsStore } from "../settingsStore.ts";
import {
  getConversationActiveModelAndProvider,
  hasNeededKey,
  type RunnableModel,
} from "./providerSelection.ts";

/**
 * Call before a message is sent, with the conversation's own selection if it has one. Loads the key of the
 * provider that the conversation will really use and answers it with its model. On null nothing can run:
 * the settings have opened on the providers, and the caller keeps the user's text.
 */
export async function loadModelForSend(
  selection?: ActiveModelSelection | null,
): Promise<RunnableModel | null> {
  const { hydrateProviderSecret, openSystemSettings } = useSettingsStore.getState();
  const find = () => getConversationActiveModelAndProvider(useSettingsStore.getState(), selection);
  const chosen = find();
  if (chosen && !hasNeededKey(chosen.provider)) await hydrateProviderSecret(chosen.provider.id);
  const runnable = find();
  if (runnable && hasNeededKey(runnable.provider)) return runnable;
  openSystemSettings("ai-services");
  return null;
}
