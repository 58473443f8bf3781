export type ApiFormat = "openai-compatible" | "openai-responses";

/** One configured model provider. The settings are stored with these names and values. */
export interface ProviderConfig {
  id: string;
  /** "custom" only for the user's own endpoints; the hosted provider counts as "builtin". */
  source: "builtin" | "custom";
  name: string;
  enabled: boolean;
  apiFormat: ApiFormat;
  baseUrl: string;
  /** Held in memory only, and empty until it has been read from the secret store. */
  apiKey: string;
  /** The first one is the provider's default model. */
  models: ProviderModel[];
  capabilities?: { imageGen?: boolean };
  status: "unchecked" | "checking" | "verified" | "failed";
  /** How long the last successful check took, in milliseconds. */
  statusLatency?: number;
  /** What the user reads about the last failed check. */
  statusMessage?: string;
  sortOrder: number;
  userAdded?: boolean;
  /** True only for the hosted provider that the user's cloud account brings. */
  isEnterprise?: boolean;
  enterpriseSource?: "account" | "local";
  enterpriseUsage?: EnterpriseUsageSummary;
}

export interface ProviderModel {
  id: string;
  label: string;
  capabilities: ModelCapabilityTag[];
  capabilityProfile: ModelCapabilityProfile;
  /** The size of the context window, as the provider's model list gives it. */
  contextWindow?: number;
  /** The user has added the model by hand. So it stays when the provider's list is refreshed and lacks it. */
  isCustom?: boolean;
}

export type ModelCapabilityTag =
  "vision" | "tool_use" | "web_search" | "image_gen" | "thinking" | "long_context";

/** From this context window on, in tokens, a model has the tag "long_context". */
export const LONG_CONTEXT = 512_000;

/** How a model's reasoning is controlled; "uncontrollable" when it reasons but no way is known. */
export type ReasoningKind = "anthropic" | "openai-reasoning" | "qwen" | "uncontrollable";

/**
 * How images in a tool's result reach the model. "workaround": as a user message, where the API takes only text in a
 * result. "none": the model takes no images at all.
 */
export type ToolResultImages = "workaround" | "none";

/** What a model can do, merged from every source that knows it. Stored with the model. */
export interface ModelCapabilityProfile {
  contextWindow?: number;
  maxOutputTokens?: number;
  visionInput: boolean;
  toolUse: boolean;
  webSearch: { supported: true; via: "tavo_function" } | { supported: false };
  imageGeneration: { supported: true; via: "openai_hosted" | "provider_builtin" } | { supported: false };
  reasoning: false | ReasoningKind;
  toolResultImages: ToolResultImages;
  /**
   * Where the profile comes from. "manual" beats every other source. "fallback" is a guess, and is made anew each time
   * even if it was stored.
   */
  source: "manual" | "runtime" | "provider" | "openrouter" | "fallback";
  confidence: "high" | "low";
}

/** What one catalogue says about a model, before the merge into a profile. */
export interface ModelCapabilities {
  vision: boolean;
  thinking: false | ReasoningKind;
  toolResultImages: ToolResultImages;
  maxOutputTokens?: number;
  contextWindow?: number;
}

/** The chosen model. Empty texts mean that none is chosen. */
export interface ActiveModelSelection {
  providerId: string;
  modelId: string;
}

/** The balance of the hosted provider's token, in quota units. */
export interface EnterpriseUsageSummary {
  name: string;
  totalAvailable: number;
  totalGranted: number;
  totalUsed: number;
  /** When the token expires, in seconds since the epoch; 0 or less means never. */
  expiresAt: number;
  unlimitedQuota: boolean;
  /** When the balance was read, in milliseconds since the epoch. Set when the summary is stored with its provider. */
  checkedAt?: number;
}

/** The provider that the user's cloud account brings. Its key is fetched from the account at every start. */
export const HOSTED_PROVIDER_ID = "enterprise";

/**
 * The name under which a provider's key lies in the secret store. The host reads the same entries when it runs without
 * a window.
 */
export function providerSecretName(providerId: string): string {
  return `provider:${providerId}`;
}
