import type { ProviderConfig } from "../../../shared/providers.ts";

/** The members of a configured provider that tell which one it is. Callers pass as many as they know. */
export type ProviderIdentity = Partial<
  Pick<ProviderConfig, "id" | "name" | "baseUrl" | "apiFormat" | "capabilities" | "isEnterprise">
>;
