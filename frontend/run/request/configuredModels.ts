import { supportsReferenceImageGeneration } from "../../../runtime/models/capabilities/referenceImages.ts";
import type { ActiveModelSelection, ProviderConfig } from "../../../shared/providers.ts";
import type { RunConfiguration, RunProvider } from "../../../shared/run.ts";
import { imageGenerationModelPolicy } from "../../settings/providers/imageGenerationModelPolicy.ts";
import {
  getConversationActiveModelAndProvider,
  hasUsableActiveModel,
  type RunnableModel,
} from "../../settings/providers/providerSelection.ts";
import { useSettingsStore } from "../../settings/settingsStore.ts";
import { getI18n } from "../../shell/i18n/language.ts";
import { runSources } from "../runSources.ts";

export function requireChatModel(choice: ActiveModelSelection | undefined): RunnableModel {
  const model = getConversationActiveModelAndProvider(useSettingsStore.getState(), choice);
  if (!model) throw new Error(getI18n().chat.setupRequired);
  return model;
}

/**
 * The chat model with its provider's key. If it belongs to the hosted model service, that service has accepted the key.
 */
export async function prepareChatModel(choice: ActiveModelSelection | undefined): Promise<RunnableModel> {
  await loadKey(requireChatModel(choice).provider);
  const model = requireChatModel(choice);
  const { isEnterprise, apiKey } = model.provider;
  if (!isEnterprise) {
    const hasKey = hasUsableActiveModel(useSettingsStore.getState(), choice);
    if (!hasKey) throw new Error(getI18n().chat.setupRequired);
    return model;
  }
  await runSources().prepareHostedProvider(apiKey);
  // The user may have signed in to another account while the service was asked: the key is then no longer his.
  const current = getConversationActiveModelAndProvider(useSettingsStore.getState(), choice);
  if (current?.provider.apiKey !== apiKey) throw new Error(getI18n().runtime.run.modelConfigChanged);
  return model;
}

/** The model with which the run can make pictures, or undefined when there is none. */
export async function prepareImageModel(): Promise<RunConfiguration["imageGeneration"]> {
  const find = () => {
    const { imageGenerationModel, providers } = useSettingsStore.getState();
    return imageGenerationModelPolicy.choose(imageGenerationModel, providers);
  };
  const chosen = find();
  if (!chosen) return undefined;
  const loading = loadKey(chosen.provider);
  // The account service has not given the key yet. Do without pictures meanwhile: a run on the user's own key must not
  // wait for that service.
  if (chosen.provider.isEnterprise && !chosen.provider.apiKey) return undefined;
  await loading;
  const image = find();
  return (
    image && {
      provider: runProvider(image.provider),
      model: image.model.id,
      supportsReferenceImages: supportsReferenceImageGeneration(image.provider, image.model.id),
    }
  );
}

export function runProvider({ id, name, baseUrl, apiKey, apiFormat }: ProviderConfig): RunProvider {
  return { id, name, baseUrl, apiKey, apiFormat };
}

async function loadKey({ id, apiKey }: ProviderConfig): Promise<void> {
  if (!apiKey) await useSettingsStore.getState().hydrateProviderSecret(id);
}
