/*
 * Fetches a provider's current model list from one of three sources: the ChatGPT subscription, the
 * hosted service or the provider's own endpoint. Each path ends in the same result, either the
 * models with their count or a text for the user. Nothing is stored here, so the caller has to
 * save the models.
 */
import type { ProviderConfig, ProviderModel } from "../../../shared/providers.ts";
import { getI18n } from "../../shell/i18n/language.ts";
import { fetchSubscriptionModels } from "./codexSubscription.ts";
import { fetchProviderModels } from "./fetchProviderModels.ts";
import { hostedService } from "./hostedService.ts";
import { modelFromId } from "./providerCatalog.ts";
import { isCodexSubscriptionProvider } from "./providerSelection.ts";

type RefreshResult =
  { success: true; models: ProviderModel[]; fetchedCount: number } | { success: false; error: string };

/** Reads the provider's models anew. Those that the user typed in stay, after the others. */
export async function refreshModels(provider: ProviderConfig, isSignedIn: boolean): Promise<RefreshResult> {
  if (isCodexSubscriptionProvider(provider)) return refreshSubscription(isSignedIn);
  if (provider.isEnterprise) return refreshHosted();
  const result = await fetchProviderModels(provider.baseUrl, provider.apiKey, provider.apiFormat, provider);
  if (!result.success) return result;
  // An empty list counts as a failure, so no caller gets an empty result to put in place of the
  // stored models.
  if (result.models.length === 0) return { success: false, error: getI18n().settings.fetchModelsError };
  // A typed-in model that the endpoint now lists is taken from the endpoint, not added twice. With
  // a and b fetched and b and c typed in, the result is a, b, c and `fetchedCount` is 2.
  const fetched = new Set(result.models.map(({ id }) => id));
  const typedIn = provider.models.filter(({ id, isCustom }) => isCustom && !fetched.has(id));
  return { success: true, models: [...result.models, ...typedIn], fetchedCount: fetched.size };
}

/** `refresh` also updates the hosted provider's name, address and key. */
async function refreshHosted(): Promise<RefreshResult> {
  const state = await (await hostedService()).refresh();
  if (state.status === "configured") {
    const models = state.config.Models.map((id) => modelFromId(id));
    return { success: true, models, fetchedCount: models.length };
  }
  const { reloginToRefresh } = getI18n().settingsExtras.aiServices;
  // Only some of the other states carry a message; for the rest the user is asked to sign in
  // again.
  return { success: false, error: "message" in state ? state.message : reloginToRefresh };
}

async function refreshSubscription(isSignedIn: boolean): Promise<RefreshResult> {
  const texts = getI18n().settingsExtras.aiServices;
  // Checked first, so that no request is made without a sign-in.
  if (!isSignedIn) return { success: false, error: texts.codexAuthRequired };
  try {
    const models = await fetchSubscriptionModels();
    return models.length > 0
      ? { success: true, models, fetchedCount: models.length }
      : { success: false, error: texts.modelCatalogEmpty };
  } catch (error) {
    return { success: false, error: error instanceof Error ? error.message : String(error) };
  }
}
