import type {
  ActiveModelSelection,
  EnterpriseUsageSummary,
  ProviderConfig,
} from "../../../shared/providers.ts";
import { getI18n } from "../../shell/i18n/language.ts";
import type { ProviderSettings } from "../settingsState.ts";
import { firstChatModel } from "./chatModels.ts";

/** Providers on the user's own machine. */
const LOCAL_PROVIDER_IDS = ["ollama", "lmstudio"];
const SUBSCRIPTION_HOST = "chatgpt.com";

type Settings = Pick<ProviderSettings, "providers" | "activeModel">;

export interface RunnableModel {
  provider: ProviderConfig;
  modelId: string;
}

/** The provider of the selected model, even if it is switched off. */
export function getActiveProvider({ providers, activeModel }: Settings): ProviderConfig | undefined {
  return providers.find(({ id }) => id === activeModel.providerId);
}

export function getActiveProviderAndModel(state: Settings): RunnableModel | null {
  return findRunnable(state, state.activeModel);
}

/**
 * The model for a conversation: its own choice or, as long as that cannot run, the default model. The conversation's
 * choice itself is never changed.
 */
export function getConversationActiveModelAndProvider(
  state: Settings,
  selection?: ActiveModelSelection | null,
): RunnableModel | null {
  return findRunnable(state, selection) ?? getActiveProviderAndModel(state);
}

function resolveEffectiveActiveModel(
  state: Settings,
  override?: ActiveModelSelection | null,
): ActiveModelSelection {
  return override && findRunnable(state, override) ? override : state.activeModel;
}

/** Whether a run could start now, as far as the keys in memory tell. Usable as a store selector. */
export function hasUsableActiveModel(state: Settings, override?: ActiveModelSelection | null): boolean {
  const runnable = findRunnable(state, resolveEffectiveActiveModel(state, override));
  return (
    runnable !== null &&
    !enterpriseUsageProblem(runnable.provider.enterpriseUsage) &&
    hasNeededKey(runnable.provider)
  );
}

function hasNeededKey(provider: ProviderConfig): boolean {
  return isKeyOptional(provider) || provider.apiKey.trim() !== "";
}

function isKeyOptional(provider: ProviderConfig): boolean {
  return (
    LOCAL_PROVIDER_IDS.includes(provider.id) ||
    provider.source === "custom" ||
    isCodexSubscriptionProvider(provider)
  );
}

/**
 * Whether the provider runs on a ChatGPT subscription, for which the user signs in with the browser instead of entering
 * a key. The name counts only if there is no address: many relays with their own address and key are named after the
 * subscription.
 */
export function isCodexSubscriptionProvider({
  id,
  name,
  baseUrl,
  apiFormat,
}: Pick<ProviderConfig, "id" | "name" | "baseUrl" | "apiFormat">): boolean {
  if (id === "openai-codex") return true;
  if (baseUrl.trim()) return URL.parse(baseUrl)?.hostname === SUBSCRIPTION_HOST;
  return apiFormat === "openai-responses" && /\bcodex\b/i.test(name);
}

function isProviderUsableWithoutState(provider: ProviderConfig): boolean {
  return isCodexSubscriptionProvider(provider) || provider.apiKey.trim() !== "";
}

/** If the selected model cannot run, selects one of the best enabled provider instead. Changes `state` itself. */
export function reconcileActiveProvider(state: Settings): void {
  if (getActiveProviderAndModel(state)) return;
  const candidates = state.providers.filter(({ enabled, models }) => enabled && firstChatModel(models));
  state.activeModel = firstModelOf(candidates.find(isProviderUsableWithoutState) ?? candidates[0]);
}

/** The model of a provider that new chats use as long as the user has not chosen one. */
export function firstModelOf(provider: ProviderConfig | undefined): ActiveModelSelection {
  return { providerId: provider?.id ?? "", modelId: firstChatModel(provider?.models ?? [])?.id ?? "" };
}

/** Why the hosted provider's balance allows no run, in the user's words. */
export function enterpriseUsageProblem(
  usage: EnterpriseUsageSummary | undefined,
  now = Date.now(),
): string | undefined {
  if (!usage) return undefined;
  const texts = getI18n().auth.enterpriseModel;
  if (usage.expiresAt > 0 && usage.expiresAt * 1000 <= now) return texts.expired;
  return !usage.unlimitedQuota && usage.totalAvailable <= 0 ? texts.insufficientBalance : undefined;
}

function findRunnable(
  { providers }: Settings,
  selection: ActiveModelSelection | null | undefined,
): RunnableModel | null {
  if (!selection?.modelId) return null;
  const provider = providers.find(({ id, enabled }) => enabled && id === selection.providerId);
  return provider?.models.some(({ id }) => id === selection.modelId)
    ? { provider, modelId: selection.modelId }
    : null;
}
