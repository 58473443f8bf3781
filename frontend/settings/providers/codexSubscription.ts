import type { CommandName } from "../../../shared/api/commands.ts";
import type { ProviderAuthStatus, ProviderModelCatalog } from "../../../shared/api/models.ts";
import type { ProviderModel } from "../../../shared/providers.ts";
import { invoke } from "../../shell/api/invoke.ts";
import { getI18n } from "../../shell/i18n/language.ts";
import { friendlyFailure } from "./friendlyError.ts";
import { modelFromId } from "./providerCatalog.ts";

/** The ChatGPT subscription. Its tokens never reach the page: the host signs in, and lists the models. */
const subscription = { providerId: "openai-codex" };

export async function isSignedIn(): Promise<boolean> {
  return (await ask<ProviderAuthStatus>("tavo_provider_auth_status")).authenticated;
}

/** Opens the sign-in in the user's browser and waits for its end. */
export async function signIn(): Promise<boolean> {
  return (await ask<ProviderAuthStatus>("tavo_provider_auth_login")).authenticated;
}

export async function signOut(): Promise<boolean> {
  return (await ask<ProviderAuthStatus>("tavo_provider_auth_logout")).authenticated;
}

export async function fetchSubscriptionModels(): Promise<ProviderModel[]> {
  const { models } = await ask<ProviderModelCatalog>("tavo_provider_fetch_models");
  return models.map((model) => ({ ...modelFromId(model.id), ...model }));
}

async function ask<Answer>(command: CommandName): Promise<Answer> {
  try {
    return await invoke<Answer>(command, subscription, "subscription");
  } catch (error) {
    throw new Error(explain(error));
  }
}

/** The host says it in Chinese, whatever the user speaks. */
function explain(error: unknown): string {
  const { browserNotOpened, signInAgain } = getI18n().settings.subscriptionErrors;
  const message = String(error);
  if (message.includes("无法打开系统浏览器")) return browserNotOpened;
  return /授权|sign-in failed|（40[13]）/.test(message) ? signInAgain : friendlyFailure(error);
}
