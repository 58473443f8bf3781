/** What the account service, or a `model.txt`, says about the hosted models. */
export interface EnterpriseModelConfig {
  /** The base address of an OpenAI-compatible endpoint. */
  Domain: string;
  TokenKey: string;
  Models: string[];
  ModelServiceName: string;
}

export type EnterpriseProvisioningState =
  /** "stale": the account that was asked about is no longer signed in. Only the caller gets this; it is never shown. */
  | { status: "checking" | "authentication-required" | "stale" }
  /** "local": nobody is signed in, and the configuration is that of a `model.txt`. */
  | { status: "local" | "configured"; config: EnterpriseModelConfig }
  | { status: "not-provisioned"; message: string }
  | { status: "failed"; message: string; httpStatus?: number; retryAfterMs?: number };

/** What the settings need from the account feature, which brings the hosted provider. */
interface HostedService {
  /** Resolves once the hosted provider has its key, or it is clear that it gets none for now. Never rejects. */
  loadKey(): Promise<void>;
  refresh(): Promise<EnterpriseProvisioningState>;
}

const provided = Promise.withResolvers<HostedService>();

/**
 * Resolves when the account feature has started. The hosted provider is stored with the settings but its key is not, so
 * code that needs the key early has to wait here.
 */
export function hostedService(): Promise<HostedService> {
  return provided.promise;
}

/** Called once by the account feature when it starts. */
export function provideHostedService(service: HostedService): void {
  provided.resolve(service);
}
