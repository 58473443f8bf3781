import {
  type EnterpriseUsageSummary,
  HOSTED_PROVIDER_ID,
  type ProviderConfig,
} from "../../../shared/providers.ts";
import { Signal } from "../../../shared/Signal.ts";
import type { EnterpriseProvisioningState as State } from "../../settings/providers/hostedService.ts";
import { enterpriseUsageProblem } from "../../settings/providers/providerSelection.ts";
import { useSettingsStore } from "../../settings/settingsStore.ts";
import { delay } from "../../shell/boot/backendHealth.ts";
import { format, getI18n } from "../../shell/i18n/language.ts";
import { type AuthUser, useAuthStore } from "../authStore.ts";
import { getLocalModelConfig } from "./localModelConfig.ts";
import { bindTokenKey, readModelConfig } from "./modelConfigClient.ts";
import { ModelUsageRequestError, modelUsageService } from "./modelUsageService.ts";

/** A message waits no longer for its balance; an answer that comes later counts for the next one. */
const BALANCE_WAIT_MS = 3000;

const STALE: State = { status: "stale" };

/** Whose models they are; a new sign-in token makes another identity. Empty while nobody is signed in. */
export function identity(user: AuthUser | null = useAuthStore.getState().user): string {
  return user ? JSON.stringify([user.mainAccountCode, user.loginName, user.tokenValue]) : "";
}

export function hostedProvider({ providers } = useSettingsStore.getState()): ProviderConfig | undefined {
  return providers.find(({ id }) => id === HOSTED_PROVIDER_ID);
}

/**
 * Keeps the hosted provider of the settings in step with the account, and gates its runs.
 *
 * Every operation takes the signal of its identity's generation first, and looks at it after each wait: a change of
 * identity aborts it, so that what was asked for one account never reaches another.
 */
export class EnterpriseModelProvisioningService {
  readonly #published = new Signal();
  #state: State = { status: "checking" };
  #scope: string | undefined;
  #generation = new AbortController();
  #pendingRefresh: Promise<State> | undefined;
  #pendingBootstrap: Promise<void> | undefined;

  readonly getSnapshot = (): State => this.#state;
  readonly subscribe = (listener: () => void) => this.#published.on(listener);

  start(): () => void {
    const unsubscribe = useAuthStore.subscribe(({ user }, before) => {
      if (user !== before.user) void this.bootstrap();
    });
    // A service without a name of its own gets one in the user's language when it is read.
    const stopFollowing = useSettingsStore.subscribe(({ language }, before) => {
      if (language !== before.language) void this.bootstrap();
    });
    void this.bootstrap();
    return () => {
      unsubscribe();
      stopFollowing();
      this.#endGeneration();
    };
  }

  /** Applies the account's configuration, or without an account that of a `model.txt`. */
  bootstrap(): Promise<void> {
    const generation = this.#synchronizeIdentity();
    if (this.#pendingBootstrap) return this.#pendingBootstrap;
    const applying = identity() ? this.refresh() : this.#applyLocal(generation);
    this.#pendingBootstrap = applying.then(() => {
      if (!generation.aborted) this.#pendingBootstrap = undefined;
    });
    return this.#pendingBootstrap;
  }

  /** A provider without its key, as after a start, gets it; an attempt that failed earlier is made again. */
  async loadKey(): Promise<void> {
    const provider = hostedProvider();
    if (!provider) await this.#pendingBootstrap;
    else if (!provider.apiKey) await this.bootstrap();
  }

  /** Reads the account's configuration, but neither applies nor publishes it. */
  async inspect(): Promise<State> {
    const generation = this.#synchronizeIdentity();
    const { user, isTokenUnreadable } = useAuthStore.getState();
    if (isTokenUnreadable) {
      return { status: "failed", message: getI18n().runtime.enterpriseModel.signInUnreadable };
    }
    if (!user?.tokenValue || !user.loginName || !user.mainAccountCode)
      return { status: "authentication-required" };
    const state = await readModelConfig(user, generation);
    return generation.aborted ? STALE : state;
  }

  /** Reads, applies and publishes the configuration. Calls at the same time share one request. */
  refresh(): Promise<State> {
    const generation = this.#synchronizeIdentity();
    this.#pendingRefresh ??= this.#refreshCurrent(generation);
    return this.#pendingRefresh;
  }

  async hasLocalConfig(): Promise<boolean> {
    return (await getLocalModelConfig()) !== undefined;
  }

  /** Gives the key of `model.txt` to an account that has none. It counts only once the service names it too. */
  async bindLocal(): Promise<State> {
    const generation = this.#synchronizeIdentity();
    const { user } = useAuthStore.getState();
    const state = await this.inspect();
    if (state.status !== "not-provisioned" || !user) return state;
    const local = await getLocalModelConfig();
    if (generation.aborted) return STALE;
    const message = local
      ? await bindTokenKey(user, local.TokenKey, generation)
      : getI18n().runtime.enterpriseModel.noLocalConfigToBind;
    if (generation.aborted) return STALE;
    return message ? { status: "failed", message } : this.refresh();
  }

  /** Reads the balance and stores it with the provider; nothing when the account has changed meanwhile. */
  async refreshUsage(token: string): Promise<EnterpriseUsageSummary | undefined> {
    const generation = this.#synchronizeIdentity();
    const summary = await modelUsageService.getSummary(token);
    if (generation.aborted) return undefined;
    useSettingsStore.getState().setEnterpriseModelUsage(token, { ...summary, checkedAt: Date.now() });
    return summary;
  }

  /** Fails, in the user's words, when a run with this key would be refused. Without news the last balance counts. */
  async prepareForUse(token: string): Promise<void> {
    const texts = getI18n().runtime.enterpriseModel;
    if (!token) throw new Error("message" in this.#state ? this.#state.message : texts.serviceUnavailable);
    const scope = identity();
    const asked = this.refreshUsage(token).catch(async (error) => {
      // The service has given the account another key, which the next run takes.
      if (scope && error instanceof ModelUsageRequestError && error.status === 401) await this.refresh();
      return "unknown" as const;
    });
    const fresh = await Promise.race([asked, delay(BALANCE_WAIT_MS).then(() => "unknown" as const)]);
    if (!fresh || identity() !== scope) throw new Error(texts.loginChanged);
    const provider = hostedProvider();
    const last = provider?.apiKey === token ? provider.enterpriseUsage : undefined;
    const [summary, advice] =
      fresh === "unknown" ? [last, texts.refreshOrTopUp] : [fresh, texts.topUpOrRenew];
    const problem = enterpriseUsageProblem(summary);
    if (problem) throw new Error(format(advice, { problem }));
  }

  async #applyLocal(generation: AbortSignal): Promise<void> {
    const config = await getLocalModelConfig();
    if (!generation.aborted)
      this.#apply(config ? { status: "local", config } : { status: "authentication-required" });
  }

  async #refreshCurrent(generation: AbortSignal): Promise<State> {
    const state = await this.inspect();
    if (generation.aborted) return STALE;
    this.#pendingRefresh = undefined;
    // Without an account there is nothing to say about the configuration of a `model.txt`.
    if (this.#scope) this.#apply(state);
    else this.#publish(state);
    return state;
  }

  /** A failure leaves the provider as it is: an offline start must not move the user's choice of a model. */
  #apply(state: State): void {
    const { setEnterpriseModelConfig, clearEnterpriseModelConfig } = useSettingsStore.getState();
    if ("config" in state) {
      setEnterpriseModelConfig(state.config, state.status === "local" ? "local" : "account");
      this.refreshUsage(state.config.TokenKey).catch(() => {});
    } else if (state.status !== "failed" && hostedProvider()) {
      clearEnterpriseModelConfig();
    }
    this.#publish(state);
  }

  #synchronizeIdentity(): AbortSignal {
    // A locked keyring is no sign-out: the models of the account stay.
    if (useAuthStore.getState().isTokenUnreadable) return this.#generation.signal;
    const scope = identity();
    if (scope !== this.#scope) {
      const hadScope = this.#scope !== undefined;
      this.#scope = scope;
      this.#endGeneration();
      if (hadScope && hostedProvider()) useSettingsStore.getState().clearEnterpriseModelConfig();
      this.#publish({ status: "checking" });
    }
    return this.#generation.signal;
  }

  #endGeneration(): void {
    this.#generation.abort();
    this.#generation = new AbortController();
    this.#pendingRefresh = undefined;
    this.#pendingBootstrap = undefined;
  }

  #publish(state: State): void {
    this.#state = state;
    this.#published.emit();
  }
}

export const enterpriseModelProvisioning = new EnterpriseModelProvisioningService();
