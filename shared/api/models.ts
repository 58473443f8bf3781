import type { ApiFormat, ModelCapabilityTag, ProviderConfig } from "../providers.ts";
import { type Done, route } from "./route.ts";

/** A model provider as the host's settings store it. Its key lies in the secret store and is never returned. */
export type StoredProvider = Omit<ProviderConfig, "apiKey">;

export const addStoredProvider = route<
  Omit<StoredProvider, "id"> & Partial<Pick<ProviderConfig, "id" | "apiKey">>,
  StoredProvider
>("POST", "/settings/providers");
export const updateStoredProvider = route<Pick<ProviderConfig, "id"> & Partial<ProviderConfig>, Done>(
  "PUT",
  "/settings/providers/:id",
);

/**
 * Asks a model for a single text, without tools and history. The answer is cut off if it would need more than
 * `maxTokens`.
 */
export const callModel = route<
  {
    provider: { baseUrl: string; apiFormat?: ApiFormat };
    apiKey?: string;
    model: string;
    system?: string;
    messages: { role: "user" | "assistant"; content: string }[];
    /** The most tokens that the answer may have; 4096 when absent. */
    maxTokens?: number;
  },
  { text: string; isCutOff: boolean }
>("POST", "/llm/call");

/** Answer of the commands "tavo_provider_auth_status", "…_login" and "…_logout". */
export interface ProviderAuthStatus {
  authenticated: boolean;
}

/** Reports the progress of a sign-in that "tavo_provider_auth_login" has begun. */
export const SIGN_IN_EVENT = "tavo-auth-event";

export interface SignInProgress {
  providerId: string;
  event: SignInEvent;
}

export type SignInEvent = { type: "auth_url"; url: string } | ({ type: "device_code" } & SignInCode);

/**
 * A code that the user types on the vendor's page to sign in. It is needed where the browser can't send the answer back
 * to the program.
 */
export interface SignInCode {
  verificationUri: string;
  userCode: string;
}

/** Answer of the command "tavo_provider_fetch_models". */
export interface ProviderModelCatalog {
  providerId: string;
  models: {
    id: string;
    label: string;
    contextWindow?: number;
    /** The kinds of input that the model takes, such as "image". Absent if the provider's list doesn't say. */
    inputModalities?: string[];
    capabilities: ModelCapabilityTag[];
  }[];
}
