import { resolveModelCapabilityProfile } from "../../../runtime/models/capabilities/capabilityProfile.ts";
import type { CommandName } from "../../../shared/api/commands.ts";
import {
  type ProviderAuthStatus,
  type ProviderModelCatalog,
  SIGN_IN_EVENT,
  type SignInCode,
  type SignInProgress,
} from "../../../shared/api/models.ts";
import type { ProviderModel } from "../../../shared/providers.ts";
import { Signal } from "../../../shared/Signal.ts";
import { invoke } from "../../shell/api/invoke.ts";
import { realtimeClient } from "../../shell/api/RealtimeClient.ts";
import { friendlyFailure } from "./friendlyError.ts";
import { PROVIDER_CONFIGS } from "./providerCatalog.ts";

/** The ChatGPT subscription. Its tokens never reach the page: the host signs in, and lists the models. */
const providerId = "openai-codex";

/**
 * Emitted when the user deletes all stored keys, which also ends the sign-in. The view that shows the sign-in then
 * updates.
 */
export const signedOutElsewhere = new Signal();

export async function isSignedIn(): Promise<boolean> {
  return (await ask<ProviderAuthStatus>("tavo_provider_auth_status")).authenticated;
}

/** Opens the sign-in page in the user's browser and waits for its end. `onCode` gets the code to type there, if any. */
export async function signIn(onCode: (code: SignInCode) => void): Promise<boolean> {
  const stopListening = realtimeClient.on<SignInProgress>(SIGN_IN_EVENT, ({ event }) => {
    if (event.type === "device_code") onCode(event);
  });
  try {
    return (await ask<ProviderAuthStatus>("tavo_provider_auth_login")).authenticated;
  } finally {
    stopListening();
  }
}

export async function signOut(): Promise<boolean> {
  return (await ask<ProviderAuthStatus>("tavo_provider_auth_logout")).authenticated;
}

export async function fetchSubscriptionModels(): Promise<ProviderModel[]> {
  const { models } = await ask<ProviderModelCatalog>("tavo_provider_fetch_models");
  const provider = { id: providerId, baseUrl: PROVIDER_CONFIGS[providerId].baseUrl };
  return models.map(({ id, label, contextWindow, inputModalities, capabilities }) => ({
    id,
    label,
    contextWindow,
    capabilities,
    capabilityProfile: resolveModelCapabilityProfile(id, {
      provider,
      metadata: { contextWindow, inputModalities },
      tavoWebSearchAvailable: false,
    }),
  }));
}

async function ask<Answer>(command: CommandName): Promise<Answer> {
  try {
    return await invoke<Answer>(command, { providerId }, "subscription");
  } catch (error) {
    throw new Error(friendlyFailure(error));
  }
}
