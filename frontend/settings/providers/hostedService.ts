/** What the account service, or a `model.txt`, says about the hosted models. */
export interface EnterpriseModelConfig {
  /** The base address of an OpenAI-compatible endpoint. */
  Domain: string;
  TokenKey: string;
  Models: string[];
  ModelServiceName: string;
}

export type EnterpriseProvisioningState =
  /** "stale" answers a question about an account that is no longer signed in; it is never published. */
  | { status: "checking" | "authentication-required" | "stale" }
  /** "local": nobody is signed in, and the configuration is that of a `model.txt`. */
  | { status: "local" | "configured"; config: EnterpriseModelConfig }
  | { status: "not-provisioned"; message: string }
  | { status: "failed"; message: string; httpStatus?: number; retryAfterMs?: number };

/** What the settings need of whoever brings the hosted provider. */
interface HostedService {
  /** Settles once the provider is there with its key, or it is clear that it gets none now. Never fails. */
  loadKey(): Promise<void>;
  refresh(): Promise<EnterpriseProvisioningState>;
}

const provided = Promise.withResolvers<HostedService>();

/** The provider outlives the page, its key does not: whoever wants it early in a start waits here. */
export function hostedService(): Promise<HostedService> {
  return provided.promise;
}

/** Holds for the page's life. */
export function provideHostedService(service: HostedService): void {
  provided.resolve(service);
}
