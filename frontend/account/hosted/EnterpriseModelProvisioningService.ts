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

/** How long a new message waits for the account's balance. A later answer is stored, and used for the next message. */
const BALANCE_WAIT_MS = 3000;

const STALE: State = { status: "stale" };

/** Tells whose hosted models are loaded. Each new sign-in token changes it. Empty while nobody is signed in. */
export function identity(user: AuthUser | null = useAuthStore.getState().user): string {
  return user ? JSON.stringify([user.mainAccountCode, user.loginName, user.tokenValue]) : "";
}

export function hostedProvider({ providers } = useSettingsStore.getState()): ProviderConfig | undefined {
  return providers.find(({ id }) => id === HOSTED_PROVIDER_ID);
}

/**
 * Keeps the hosted provider in the settings in step with the account, and refuses runs that the service would not
 * accept.
 *
 * Every operation first takes the `AbortSignal` of the current identity, and checks it after each `await`. A change of
 * identity aborts the signal, so that an answer for one account is never applied to another.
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
    // If the model service has no name of its own, it gets one in the user's language while its configuration is read.
    // So a new language means reading it again.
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

  /** Applies the account's model configuration or, while nobody is signed in, that of the installed `model.txt`. */
  bootstrap(): Promise<void> {
    const generation = this.#synchronizeIdentity();
    if (this.#pendingBootstrap) return this.#pendingBootstrap;
    const applying = identity() ? this.refresh() : this.#applyLocal(generation);
    this.#pendingBootstrap = applying.then(() => {
      if (!generation.aborted) this.#pendingBootstrap = undefined;
    });
    return this.#pendingBootstrap;
  }

  /**
   * Reads the key if the provider has none, which is so after each start: the key is kept only in memory. Also tries
   * again after an earlier failure.
   */
  async loadKey(): Promise<void> {
    const provider = hostedProvider();
    if (!provider) await this.#pendingBootstrap;
    else if (!provider.apiKey) await this.bootstrap();
  }

  /** Reads the account's configuration, but neither applies it nor tells the listeners. */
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

  /** Reads the configuration, applies it and tells the listeners. Calls at the same time share one request. */
  refresh(): Promise<State> {
    const generation = this.#synchronizeIdentity();
    this.#pendingRefresh ??= this.#refreshCurrent(generation);
    return this.#pendingRefresh;
  }

  async hasLocalConfig(): Promise<boolean> {
    return (await getLocalModelConfig()) !== undefined;
  }

  /**
   * Gives the key from `model.txt` to an account that has none. The key is used only once the service lists it as the
   * account's.
   */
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

  /**
   * Throws, with a message for the user, when the service would refuse a run with this key. If the balance cannot be
   * read in time, the last known one decides.
   */
  async prepareForUse(token: string): Promise<void> {
    const texts = getI18n().runtime.enterpriseModel;
    if (!token) throw new Error("message" in this.#state ? this.#state.message : texts.serviceUnavailable);
    const scope = identity();
    const asked = this.refreshUsage(token).catch(async (error) => {
      // 401: the service has given the account another key. `refresh` fetches it for the next run.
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
    // While nobody is signed in, `state` says only that. Applying it would remove the provider whose configuration a
    // dealer has installed with the program, as `model.txt`.
    if (this.#scope) this.#apply(state);
    else this.#publish(state);
    return state;
  }

  /**
   * Puts the configuration into the settings. After a failure the old provider stays: if each start without a network
   * removed it, the user's chosen model would change.
   */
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
    // While the keyring is locked, the token cannot be read. That is no sign-out, so the account's models stay.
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
