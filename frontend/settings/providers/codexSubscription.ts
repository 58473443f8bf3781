import type { ProviderAuthStatus, ProviderModelCatalog } from "../../../shared/api/models.ts";
import type { ProviderModel } from "../../../shared/providers.ts";
import { invoke } from "../../shell/api/invoke.ts";
import { modelFromId } from "./providerCatalog.ts";

/** The ChatGPT subscription. Its tokens never reach the page: the host signs in, and lists the models. */
const subscription = { providerId: "openai-codex" };

export async function isSignedIn(): Promise<boolean> {
  return (await invoke<ProviderAuthStatus>("tavo_provider_auth_status", subscription)).authenticated;
}

/** Opens the sign-in in the user's browser and waits for its end. */
export async function signIn(): Promise<boolean> {
  return (await invoke<ProviderAuthStatus>("tavo_provider_auth_login", subscription)).authenticated;
}

export async function signOut(): Promise<boolean> {
  return (await invoke<ProviderAuthStatus>("tavo_provider_auth_logout", subscription)).authenticated;
}

export async function fetchSubscriptionModels(): Promise<ProviderModel[]> {
  const { models } = await invoke<ProviderModelCatalog>("tavo_provider_fetch_models", subscription);
  return models.map((model) => ({ ...modelFromId(model.id), ...model }));
}
